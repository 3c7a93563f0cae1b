/*
 * Turns the tool's verified sign-in report into the bot, user and login fields of the state it is
 * given. It throws before the first write, so a failed check leaves the earlier values as they
 * were; storing the changed state is left to the caller.
 */
import { t } from '../../../i18n/index.ts';
import type { OfficialTool } from '../cli/officialTool.ts';
import { parseJsonOutput } from '../cli/output.ts';
import { refusal } from '../refusals.ts';
import type { FeishuState } from './state.ts';

interface Identity {
  status?: string;
  available?: boolean;
  verified?: boolean;
  openId?: string;
  userName?: string;
}

interface IdentityReport {
  status: string;
  appId: string;
  identities: { bot?: Identity; user?: Identity };
}

/** The tool could not ask the platform, which says nothing about the identities. */
const UNREACHABLE = 'verify_failed';

/** Asks the platform whether the bot and the user are signed in, and notes what it says. */
export async function refreshIdentities(tool: OfficialTool, state: FeishuState): Promise<void> {
  const { stdout } = await tool.run(['auth', 'status', '--json', '--verify']);
  const answer = parseJsonOutput<IdentityReport>(stdout);
  const { bot, user } = answer.identities ?? {};
  // Tested before missing identities, since a report that could not be verified may lack them as
  // well.
  if ([answer, bot, user].some(part => part?.status === UNREACHABLE)) throw refusal('feishuUnreachable');
  if (!bot || !user) throw refusal('feishuNoIdentities');

  // A missing "verified" counts as good; only an explicit false rejects the identity.
  const isReady = ({ available, verified }: Identity) => available === true && verified !== false;
  const [hasBot, hasUser] = [isReady(bot), isReady(user)];
  state.botStatus = hasBot ? 'authorized' : 'unauthorized';
  state.userStatus = hasUser ? 'authorized' : 'missing';
  state.userLabel = hasUser ? String(user.userName || t('connectors.feishuUser')) : null;
  // A ready bot without a user gives "configured"; without the bot it is "unauthorized", even if
  // the user is ready.
  state.authStatus = !hasBot ? 'unauthorized' : hasUser ? 'authorized' : 'configured';
  // A login that waits for consent keeps its status, because renewing its link depends on
  // "waiting".
  if (state.loginStatus !== 'waiting') state.loginStatus = hasUser ? 'connected' : 'idle';
  if (answer.appId) state.accountLabel = String(answer.appId);
  if (bot.openId) state.botId = String(bot.openId);
}
