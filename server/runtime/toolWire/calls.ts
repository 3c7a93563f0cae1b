import { isRecord } from '../../shared/isRecord.ts';
import { parseToPassOn } from '../../shared/longNumbers.ts';
import type { ToolCall, WireToolCall } from '../llm/types.ts';
import { parseWritten } from './writtenJson.ts';

/** Stands in for arguments that are no JSON object; a call that carries it is never run. */
export const INVALID_ARGS_PLACEHOLDER = '{"__invalid_arguments__":true}';
const INVALID_TOOL_NAME = 'invalid_tool_call';

const SAFE_ID = /^[A-Za-z0-9_-]{1,128}$/;
const USABLE_NAME = /^[^\u0000-\u0020\u007f]{1,256}$/;

/** A call as a model, a gateway or a stored history gives it: in the protocol's form or in our own. */
interface RawToolCall {
  id?: unknown;
  name?: unknown;
  arguments?: unknown;
  function?: { name?: unknown; arguments?: unknown } | null;
}

interface NormalizeOptions {
  /** Begins the ids of calls that came without a usable one. */
  prefix?: string;
  /** Ids already taken; the new ones are added. */
  usedIds?: Set<string>;
}

/** Gives every call a safe id of its own, a usable name and a JSON object as arguments. */
export function normalizeToolCalls(
  calls: unknown,
  { prefix = 'call', usedIds = new Set() }: NormalizeOptions = {},
): ToolCall[] {
  if (!Array.isArray(calls)) return [];
  const safePrefix = prefix.replace(/[^A-Za-z0-9_-]/g, '-').slice(0, 100) || 'call';
  return calls.map((raw: RawToolCall | null, index) => {
    const { name, arguments: args } = (isRecord(raw?.function) ? raw.function : raw) ?? {};
    const given = givenId(raw?.id);
    return {
      id: takeId(SAFE_ID.test(given) ? given : `${safePrefix}-${index}`, usedIds),
      name: typeof name === 'string' && USABLE_NAME.test(name) ? name : INVALID_TOOL_NAME,
      arguments: normalizeArguments(args),
    };
  });
}

export function toWireCall({ id, name, arguments: args }: ToolCall): WireToolCall {
  return { id, type: 'function', function: { name, arguments: args } };
}

/** Some endpoints number their calls; without any id the answer is the empty text. */
export function givenId(id: unknown): string {
  return typeof id === 'string' || typeof id === 'number' ? String(id) : '';
}

function takeId(base: string, usedIds: Set<string>): string {
  let id = base;
  for (let n = 1; usedIds.has(id); n++) id = `${base.slice(0, 120)}-${n}`;
  usedIds.add(id);
  return id;
}

function normalizeArguments(value: unknown): string {
  if (value === undefined || value === null || value === '') return '{}';
  try {
    const text = typeof value === 'string' ? value : JSON.stringify(value);
    // What is valid stays as it was written.
    if (isObject(JSON.parse, text)) return text;
    return isObject(parseWritten, text)
      ? JSON.stringify(parseWritten(text, parseToPassOn))
      : INVALID_ARGS_PLACEHOLDER;
  } catch {
    return INVALID_ARGS_PLACEHOLDER;
  }
}

function isObject(parse: (json: string) => unknown, text: string): boolean {
  try {
    return isRecord(parse(text));
  } catch {
    return false;
  }
}
