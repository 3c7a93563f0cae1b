import type { TableRow } from '../../../server/shared/records/tables.ts';
import type { SentFact } from '../../../server/shared/records/twinReplica.ts';
import { readTeamId } from '../../../server/shared/rules/tables/teamId.ts';
import { api } from '../../shared/api/index.ts';
import { textOfCode } from '../../shared/api/request.ts';
import { translate as t } from '../../shared/i18n.ts';
import { discardConflicts } from '../team/discardConflicts.ts';

/**
 * What became of a change that the user waits for. When the team won't have it, it fails, and nothing of it is left to be
 * settled elsewhere: it can simply be made again. `advice` says how, where a colleague was faster.
 */
export async function taken<Answer extends Partial<SentFact>>(
  tableId: string,
  written: Promise<Answer>,
  advice = '',
): Promise<Answer> {
  const answer = await written;
  const { twinId } = readTeamId('table', tableId) ?? {};
  if (!twinId || answer.syncStatus !== 'conflict') return answer;
  // It stays among the conflicts if the backend is away now.
  await api.discardTeamTwinConflict(twinId, answer.factId ?? '').catch(() => {});
  if (answer.error === 'BASE_VERSION_CONFLICT') throw lateError(advice);
  const code = answer.isForbidden ? 'CHANGE_FORBIDDEN' : answer.error;
  throw new Error(textOfCode(code) ?? t('table.notTaken'));
}

export const lateError = (advice = ''): Error => new Error(`${t('table.colleagueFaster')} ${advice}`.trim());

/** Takes back what the team has refused of a row, as the user now decides anew what stands there. */
export async function giveUpRefused({ id }: TableRow): Promise<void> {
  const { twinId, keys } = readTeamId('row', id) ?? {};
  if (twinId) await discardConflicts(twinId, [keys!.join(':')]);
}
