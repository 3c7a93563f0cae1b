import { parseToPassOn } from '../../shared/longNumbers.ts';
import type { ToolCall, WireMessage } from '../llm/types.ts';

// Weak models write their tool calls into the text instead of making them.

export interface TextToolCalls {
  calls: ToolCall[];
  /** The text without the calls. */
  cleaned: string;
}

/** Calls in a text, and where they stand. */
interface Found {
  calls: ToolCall[];
  start: number;
  end: number;
}

/**
 * The calls with which an answer ends. A model also quotes calls, from its instructions, a file or a web page:
 * what stands in a code block or a quotation, or word for word in what the model was `given`, never runs.
 */
export function findTextToolCalls(text: string, given: WireMessage[]): TextToolCalls | null {
  const found = findDsmlToolCalls(text) ?? findJsonToolCall(text);
  if (!found || isQuoted(text, found.start) || isKnown(text.slice(found.start, found.end), given))
    return null;
  return { calls: found.calls, cleaned: (text.slice(0, found.start) + text.slice(found.end)).trim() };
}

function isQuoted(text: string, at: number): boolean {
  const lines = text.slice(0, at).split('\n');
  let fence = '';
  for (const line of lines) {
    const [, mark = '', info] = /^[\s>]*(`{3,}|~{3,})(.*)/.exec(line) ?? [];
    if (!fence) fence = mark;
    else if (mark.startsWith(fence) && !info?.trim()) fence = '';
  }
  return fence !== '' || /^(\t| {4}|\s*>)/.test(lines.at(-1)!);
}

function isKnown(call: string, given: WireMessage[]): boolean {
  // A quotation may be set in other lines, and stand inside JSON where it was read.
  const bare = (text: string) => text.replace(/[\s\\]/g, '');
  const words = bare(call);
  return given.some(({ content }) => {
    const texts =
      typeof content === 'string' ? [content] : (content ?? []).map(part => 'text' in part && part.text);
    return texts.some(text => text && bare(text).includes(words));
  });
}

const DSML_BLOCK = /<｜DSML｜(tool_calls|calls)>((?:(?!<｜DSML｜\1>)[\s\S])*?)<｜\/DSML｜\1>\s*$/;
const DSML_INVOKE = /<｜DSML｜invoke name="([^"]*)">((?:(?!<｜DSML｜invoke )[\s\S])*?)<｜\/DSML｜invoke>/g;
const DSML_PARAMETER =
  /<｜DSML｜parameter name="([^"]*)"(?:\s+string="(true|false)")?\s*>((?:(?!<｜DSML｜parameter )[\s\S])*?)<｜\/DSML｜parameter>/g;

/** Calls in markup. An element that is not closed was cut off and is never run. */
function findDsmlToolCalls(text: string): Found | null {
  const block = DSML_BLOCK.exec(text);
  if (!block) return null;
  const calls = Array.from(block[2]!.matchAll(DSML_INVOKE), ([, name, body], index) => ({
    id: `dsml-${Date.now()}-${index}`,
    name: name!,
    arguments: JSON.stringify(dsmlParameters(body!)),
  }));
  return calls.length > 0 ? { calls, start: block.index, end: text.length } : null;
}

function dsmlParameters(body: string): Record<string, unknown> {
  return Object.fromEntries(
    Array.from(body.matchAll(DSML_PARAMETER), ([, name, isString, value]) => [
      name,
      isString === 'true' ? value : jsonOrText(value!),
    ]),
  );
}

function jsonOrText(value: string): unknown {
  try {
    return parseToPassOn(value);
  } catch {
    return value;
  }
}

/** As many objects at the end of a text are looked at. */
const MAX_OBJECTS = 20;

/** A call as a JSON object of the form `{"tool": name, "arguments": {…}}`; of several at the end the first counts. */
function findJsonToolCall(text: string): Found | null {
  const starts = Array.from(text.matchAll(/\{\s*"tool"/g), ({ index }) => index).slice(-MAX_OBJECTS);
  let first: { start: number; end: number } | null = null;
  for (const start of starts.reverse()) {
    const end: number = text.slice(0, first?.start).trimEnd().length;
    if (start + objectLength(text.slice(start, end)) === end) first = { start, end };
  }
  if (!first) return null;
  const call = jsonOrText(text.slice(first.start, first.end)) as { tool?: unknown; arguments?: unknown };
  if (typeof call.tool !== 'string' || !call.tool) return null;
  const args = JSON.stringify(call.arguments ?? {});
  return { calls: [{ id: `text-${Date.now()}`, name: call.tool, arguments: args }], ...first };
}

/** How long the JSON object at the start of the text is; 0 when it never closes. */
function objectLength(text: string): number {
  let depth = 0;
  let inString = false;
  for (let i = 0; i < text.length; i++) {
    const char = text[i];
    if (inString && char === '\\') i++;
    else if (char === '"') inString = !inString;
    else if (!inString && char === '{') depth++;
    else if (!inString && char === '}' && --depth === 0) return i + 1;
  }
  return 0;
}
