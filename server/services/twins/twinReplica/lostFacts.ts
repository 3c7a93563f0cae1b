/*
 * Turns facts that the company has lost into a readable text file and sends the user a notice with
 * a link to it. Each fact becomes a block of its own: a head with time and writer, then either the
 * text of an entry or the rows with their fields. Names and titles come from the twin that is
 * passed, so its release and records decide how readable the file is.
 */
import { join } from 'node:path';
import { DATA_DIR } from '../../../config.ts';
import { t } from '../../../i18n/index.ts';
import { notifyUser } from '../../../models/notices.ts';
import { isRecord } from '../../../shared/isRecord.ts';
import type { AcceptedFact } from '../../../shared/records/twins.ts';
import { localMinute } from '../../../shared/rules/localTime.ts';
import { replaceFile } from '../../../storage/jsonFile.ts';
import { identity } from '../identity.ts';
import { tableOf, titleOf } from './names.ts';
import { keysOf, writtenBy } from './standing.ts';
import type { Twin } from './twins.ts';

const FOLDER = join(DATA_DIR, 'team-history');

/**
 * Writes down what people and agents had entered and the company no longer knows, as after a restored backup, so that it can
 * be entered again.
 */
export function keepLostFacts(twin: Twin, facts: AcceptedFact[]): void {
  // Requests for work and the like can't be entered again as text. When nothing else was lost,
  // there is neither a file nor a notice.
  const entered = facts.filter(({ type }) => /^(row|knowledge|artifact)\./.test(type));
  if (entered.length === 0) return;
  const now = new Date();
  // The digits of the UTC time down to the millisecond: 2027-01-01T10:00:00.123Z gives
  // `20270101100000123.txt`.
  const file = join(FOLDER, `${now.toISOString().replaceAll(/\D/g, '').slice(0, 17)}.txt`);
  const head = t('twins.lostHead', { business: twin.name, time: timeText(now) });
  // Some editors take a file without this mark for one in another encoding.
  replaceFile(file, `\uFEFF${[head, ...entered.map(fact => describe(twin, fact))].join('\n\n')}\n`, {
    ownerOnly: true,
  });
  // The angle brackets keep a parenthesis in the path, which `encodeURI` leaves as it is, from
  // ending the link early.
  const link = `[${file}](<${encodeURI(file)}>)`;
  notifyUser('agent_notice', t('twins.restored', { business: twin.name, count: entered.length, file: link }));
}

/** On the clock of this computer. */
const timeText = (time: Date): string => localMinute(time).replace('T', ' ');

function describe(twin: Twin, fact: AcceptedFact): string {
  const { receivedAt, actor, type, payload } = fact;
  const isOwn = actor.memberId === identity()?.memberId;
  const head = `${timeText(new Date(receivedAt))} · ${t(isOwn ? 'twins.you' : 'twins.colleague')}`;
  if (!type.startsWith('row.')) {
    const { name, title, content } = payload as Record<string, string | undefined>;
    const isGone = type.endsWith('.withdrawn');
    const lines = isGone ? [t('twins.lostDeletion')] : [name, title, content].filter(Boolean);
    return [`${head} · ${t(`twins.lost.${type.split('.')[0]}`)}`, ...lines.map(line => `  ${line}`)].join(
      '\n',
    );
  }
  const rows = keysOf(fact).map(key => {
    // Without the table in the active release, the raw row key and field keys stand in for the
    // names.
    const { name = key, fields = [] } = tableOf(twin, key) ?? {};
    const title = titleOf(twin, key);
    const written = writtenBy(fact, key);
    // A fact that has written no values to the row is told as its deletion.
    if (!written) return `${name} · ${title}: ${t('twins.lostDeletion')}`;
    const lines = Object.entries(written).map(([fieldKey, value]) => {
      const field = fields.find(each => each.key === fieldKey);
      // A relation holds the key of another row, which would tell a reader nothing, so that row's
      // title is shown.
      const text = field?.type === 'relation' && value ? titleOf(twin, String(value)) : textOf(value);
      return `  ${field?.name ?? fieldKey}: ${text}`;
    });
    return [`${name} · ${title}`, ...lines].join('\n');
  });
  return [head, ...rows].join('\n');
}

/** A file is known by its name. */
const textOf = (value: unknown): string =>
  isRecord(value) && 'name' in value ? String(value.name ?? '') : String(value ?? '');
