import { isDeepStrictEqual } from 'node:util';
import { parseWritten } from '../toolWire/index.ts';
import { type BuiltinTool, isCount, refuseUnknown, yesOrNo } from './definition.ts';

type Arguments = Record<string, unknown>;
interface Schema {
  properties?: Record<string, { type?: string }>;
  required?: string[];
}
type Understanding = Pick<BuiltinTool, 'parameters' | 'alsoTakes' | 'ignores' | 'instead' | 'nullRemoves'>;

/**
 * The arguments of a built-in tool as a model has meant them. What the tool doesn't know is refused, unless the result would
 * be the same without it.
 */
export function readArguments(tool: Understanding, written: Arguments): Arguments {
  const { properties = {}, required = [] } = tool.parameters as Schema;
  const known = Object.keys(properties);
  if (known.length === 0) return {};
  const taken = [...known, ...(tool.alsoTakes ?? [])];
  const isTaken = ([name]: [string, unknown]) => taken.includes(name);
  const given = Object.entries(written);
  const args = Object.fromEntries(given.filter(isTaken));
  const strange: string[] = [];
  for (const [name, value] of given.filter(entry => !isTaken(entry) && !saysNothing(tool, ...entry))) {
    const meant = known.find(other => isSameName(name, other));
    if (meant && (args[meant] ?? null) === null) args[meant] = value;
    else if (!meant || (value !== '' && !isDeepStrictEqual(args[meant], value))) strange.push(name);
  }
  refuseUnknown(strange, known, { whose: 'there is', listed: 'Arguments:', advice: tool.instead });
  const meant = Object.entries(args).map(([name, value]): [string, unknown] => [
    name,
    meantAs(properties[name]?.type, value),
  ]);
  const namesAll = known.every(name => name in args);
  /** Whoever says who gets a mail also says who doesn't: beside such a list, an empty one is meant. */
  const fillsList = meant.some(
    ([name, value]) => properties[name]?.type === 'array' && value && !isDeepStrictEqual(value, []),
  );
  /** Models that have to name every argument say null, nothing or zero for those that they would leave out. */
  const isLeftOut = ([name, value]: [string, unknown]): boolean => {
    if (!known.includes(name) || required.includes(name)) return false;
    const type = properties[name]?.type;
    if (namesAll && type === 'array' && (value === '' || isDeepStrictEqual(value, []))) return !fillsList;
    // As a text, 0 is one.
    if (namesAll && ((value === 0 && isNumber(type)) || value === '' || value === null)) return true;
    return value === null ? !tool.nullRemoves : value === '' && isNumber(type);
  };
  return Object.fromEntries(meant.filter(entry => !isLeftOut(entry)));
}

const isNumber = (type: string | undefined): boolean => type === 'number' || type === 'integer';

function meantAs(type: string | undefined, value: unknown): unknown {
  if (type === 'boolean') return yesOrNo(value);
  if (typeof value !== 'string') return value;
  if (isNumber(type)) return /^-?\d+(\.\d+)?$/.test(value) ? Number(value) : value;
  if (type !== 'array') return value;
  try {
    const list = parseWritten(value);
    return Array.isArray(list) ? list : value;
  } catch {
    return value;
  }
}

/** `steps` is `steps_json`, and `jobId` is `job_id`. Most tools elsewhere call the path of a file `path`. */
const isSameName = (written: string, known: string): boolean =>
  wordsOf(written) === wordsOf(known) ||
  (written === 'path' && known === 'file_path') ||
  (isCount(written) && known === 'limit');
const wordsOf = (name: string): string =>
  name
    .toLowerCase()
    .replaceAll('_', '')
    .replace(/json(str)?$/, '');

/** Models add to their calls why they make them, or say what holds anyway. */
const saysNothing = ({ ignores, parameters }: Understanding, name: string, value: unknown): boolean =>
  (value ?? null) === null ||
  /^(explanation|justification|reason|reasoning)$/.test(name) ||
  saysWhere(name, parameters) ||
  (name === 'encoding' && /^(utf-?8|text)$/i.test(String(value))) ||
  Boolean(ignores?.(name, value));

/** From the whole to its parts. */
const PLACES = [['businessid'], ['pipelineid'], ['nodeid'], ['tableid', 'mountid'], ['rowid', 'fieldid']];
const depthOf = (name: string): number => PLACES.findIndex(names => names.includes(wordsOf(name)));

/** The id of a row tells its table, too, which most tools for rows want to know. */
function saysWhere(name: string, { properties = {}, required = [] }: Schema): boolean {
  const depth = depthOf(name);
  const isKnown = Object.keys(properties).some(known => isSameName(name, known));
  return depth >= 0 && !isKnown && required.some(other => depthOf(other) > depth);
}
