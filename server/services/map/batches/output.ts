/*
 * Turns the final text of a run into values for the fields of a row: a field mapped to `$text`
 * takes the text as it stands, the others take members of the JSON object in it. Anything missing
 * throws, so no partial set of values is returned.
 */
import { isRecord } from '../../../shared/isRecord.ts';
import { parseExactly } from '../../../shared/longNumbers.ts';

/** The whole result of a run, where others name a member of it. */
export const WHOLE_TEXT = '$text';

/** What of a run's result goes into which field. */
export function readOutput(output: string | null, mapping: Record<string, string>): Record<string, unknown> {
  const entries = Object.entries(mapping);
  // A mapping of nothing but `$text` never parses, so plain prose will do there.
  const members = entries.some(([, name]) => name !== WHOLE_TEXT) ? readMembers(output) : {};
  return Object.fromEntries(
    entries.map(([fieldId, name]) => {
      if (name === WHOLE_TEXT) {
        if (!output) throw new Error(`workflow returned no output for ${WHOLE_TEXT} mapping`);
        return [fieldId, output];
      }
      if (!Object.hasOwn(members, name)) throw new Error(`JSON output missing field: ${name}`);
      return [fieldId, members[name]];
    }),
  );
}

function readMembers(output: string | null): Record<string, unknown> {
  if (!output) throw new Error('workflow returned no output for JSON mapping');
  const text = output.trim();
  // Unwraps a fence only if it encloses the whole trimmed text.
  const fenced = /^```(?:json)?([\s\S]*)```$/i.exec(text)?.[1];
  try {
    const value = parseExactly(fenced ?? text);
    if (!isRecord(value)) throw new Error('JSON output must be an object');
    return value;
  } catch (error) {
    throw new Error(`invalid JSON output: ${(error as Error).message}`);
  }
}
