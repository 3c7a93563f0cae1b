import { join } from 'node:path';
import { DATA_DIR } from '../../../config.ts';
import { t } from '../../../i18n/index.ts';
import { notifyUser } from '../../../models/notices.ts';
import type { AcceptedFact, TwinValues } from '../../../shared/records/twins.ts';
import { replaceFile } from '../../../storage/jsonFile.ts';
import { tableOf, titleOf } from './names.ts';
import { keysOf, writtenBy } from './standing.ts';
import type { Twin } from './twins.ts';

const FOLDER = join(DATA_DIR, 'team-history');

/**
 * Writes down what the company has told this device and no longer knows itself, as after a restored backup, so that
 * people can enter it again.
 */
export function keepLostFacts(twin: Twin, facts: AcceptedFact[]): void {
  const now = new Date().toISOString();
  const file = join(FOLDER, `${now.replaceAll(/\D/g, '').slice(0, 17)}.txt`);
  const head = t('twins.lostHead', { business: twin.name, time: now });
  // Some editors take a file without this mark for one in another encoding.
  replaceFile(file, `\uFEFF${[head, ...facts.map(fact => describe(twin, fact))].join('\n\n')}\n`, {
    ownerOnly: true,
  });
  const link = `[${file}](<${encodeURI(file)}>)`;
  notifyUser('agent_notice', t('twins.restored', { business: twin.name, count: facts.length, file: link }));
}

function describe(twin: Twin, fact: AcceptedFact): string {
  const { receivedAt, actor, type, payload } = fact;
  const head = `${receivedAt} · ${actor.memberId}`;
  if (!type.startsWith('row.')) return [`${head} · ${type}`, ...linesOf(payload as TwinValues)].join('\n');
  const rows = keysOf(fact).map(key => {
    const { name = key, fields = [] } = tableOf(twin, key) ?? {};
    const title = titleOf(twin, key);
    const written = writtenBy(fact, key);
    if (!written) return `${name} · ${title}: ${t('twins.lostDeletion')}`;
    const values = Object.entries(written).map(([field, value]) => [
      fields.find(each => each.key === field)?.name ?? field,
      value,
    ]);
    return [`${name} · ${title}`, ...linesOf(Object.fromEntries(values))].join('\n');
  });
  return [head, ...rows].join('\n');
}

const linesOf = (values: TwinValues): string[] =>
  Object.entries(values).map(
    ([name, value]) => `  ${name}: ${typeof value === 'string' ? value : JSON.stringify(value ?? '')}`,
  );
