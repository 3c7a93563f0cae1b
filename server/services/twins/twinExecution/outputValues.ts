/*
 * Turns the answer of some work into values for a row, keyed by the fields of the mapping. Each
 * field takes either the whole text or one member of a JSON object read from it. Anything missing
 * throws a Refusal, so a caller never gets part of the values.
 */
import { isRecord } from '../../../shared/isRecord.ts';
import { parseExactly } from '../../../shared/longNumbers.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { missingOutput, RUN_FAULTS } from '../../../shared/rules/messages/runFaults.ts';

/** All that the work has answered, where others name a member of it. */
const WHOLE_TEXT = '$text';

/** What of the answer goes into which field of the row. */
export function outputValues(output: unknown, mapping: Record<string, string>): Record<string, unknown> {
  const entries = Object.entries(mapping);
  // The answer is parsed only if some field names a member, so plain prose will do when every
  // field takes the whole text.
  const members = entries.some(([, name]) => name !== WHOLE_TEXT) ? readMembers(output) : {};
  return Object.fromEntries(
    entries.map(([field, name]) => {
      if (name === WHOLE_TEXT) {
        if (isBlank(output)) throw new Refusal(400, RUN_FAULTS.noText, { code: 'NO_OUTPUT' });
        return [field, output];
      }
      if (!Object.hasOwn(members, name)) {
        throw new Refusal(400, missingOutput(name), { code: 'OUTPUT_INCOMPLETE', details: { name } });
      }
      return [field, members[name]];
    }),
  );
}

function readMembers(output: unknown): Record<string, unknown> {
  if (isRecord(output)) return output;
  if (isBlank(output)) throw new Refusal(400, RUN_FAULTS.noOutput, { code: 'NO_OUTPUT' });
  const text = String(output).trim();
  // The fence must enclose the whole trimmed text: "```json {"a":1} ```" yields {"a":1}, while
  // prose before it leaves the text as it is, and parsing fails.
  const fenced = /^```(?:json)?([\s\S]*)```$/i.exec(text)?.[1];
  const value = parse(fenced ?? text);
  if (!isRecord(value)) throw new Refusal(400, RUN_FAULTS.noObject, { code: 'OUTPUT_NO_OBJECT' });
  return value;
}

function parse(text: string): unknown {
  try {
    return parseExactly(text);
  } catch {
    // Null is no record, so broken JSON ends in the same refusal as a bare number or list.
    return null;
  }
}

const isBlank = (output: unknown): boolean => typeof output !== 'string' || output.trim() === '';
