import { runTransaction } from '../../models/db.ts';
import { type MemberIdentity, readMemberIdentity, storeMemberIdentity } from '../../models/memberIdentity.ts';
import { Refusal } from '../../shared/refusal.ts';
import { officialChannel } from '../llm/index.ts';
import { forgetBrand } from './brandSync.ts';
import { getInstanceId, withoutEndSlashes } from './companyServer.ts';
import { inTurn, sync, syncInBackground } from './exchange.ts';

const REQUIRED = ['company_id', 'member_id', 'member_name', 'role', 'device_token', 'server_url'] as const;
/** They travel as headers, and a header that can't be sent would end in the log with its value. */
const SENT = ['member_id', 'device_token'] as const;

type RequiredMembers = Pick<MemberIdentity, (typeof REQUIRED)[number]>;

/** A member as the company prepares them, named like the columns that keep them. */
export type NewMember = { [Name in keyof RequiredMembers]?: string | null } & {
  customer_id?: string | null;
  user_id?: string | null;
  /** The list itself, or its text. */
  teams_json?: unknown;
};

let onRegistered: (isOther: boolean) => void = () => {};

/** Calls `listener` whenever somebody registers, in the transaction that keeps them. */
export function setMemberListener(listener: typeof onRegistered): void {
  onRegistered = listener;
}

/**
 * From now on this installation speaks for the member. If there was another one before, they report a last time, and
 * then nothing of theirs stays: neither their keys and open reports nor their company's brand.
 */
export async function joinCompany(given: NewMember): Promise<void> {
  const member = checkMember(given);
  const teams_json = teamsText(given.teams_json);
  const server_url = withoutEndSlashes(member.server_url);
  const identity = {
    ...member,
    server_url,
    customer_id: given.customer_id ?? null,
    user_id: given.user_id ?? null,
    teams_json,
    instance_id: getInstanceId(),
  };
  await inTurn(async () => {
    const before = readMemberIdentity();
    const isOther =
      before &&
      (before.member_id !== member.member_id || withoutEndSlashes(before.server_url) !== server_url);
    if (isOther) {
      // A call that still runs counts as far as it has come.
      officialChannel.recoverInterruptedAttempts();
      // The settings may name the new server already.
      await sync(null);
    }
    runTransaction(() => {
      if (isOther) {
        officialChannel.forgetChannel();
        forgetBrand();
      }
      storeMemberIdentity(identity);
      onRegistered(Boolean(isOther));
    });
  });
  syncInBackground();
}

/** The refusals never repeat a value: they are logged. */
function checkMember(given: NewMember): RequiredMembers {
  const missing = REQUIRED.filter(name => !given[name]?.trim());
  if (missing.length > 0) throw new Refusal(400, `The member lacks ${missing.join(', ')}`);
  const member = given as RequiredMembers;
  const unsendable = SENT.find(name => !/^[\x21-\x7e]+$/.test(member[name]));
  if (unsendable) throw new Refusal(400, `The member's ${unsendable} holds characters that can't be sent`);
  if (!/^https?:$/.test(URL.parse(member.server_url)?.protocol ?? '')) {
    throw new Refusal(400, "The member's server_url is no web address");
  }
  return member;
}

function teamsText(teams: unknown): string {
  try {
    const list: unknown = typeof teams === 'string' ? JSON.parse(teams || '[]') : (teams ?? []);
    if (Array.isArray(list)) return JSON.stringify(list);
  } catch {
    // Told below, like any other thing that is no list.
  }
  throw new Refusal(400, "The member's teams_json is no list");
}
