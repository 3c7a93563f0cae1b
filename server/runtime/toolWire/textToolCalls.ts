import type { ToolCall } from '../llm/types.ts';

// Weak models write their tool calls into the text instead of making them.

export interface TextToolCalls {
  calls: ToolCall[];
  /** The text without the calls. */
  cleaned: string;
}

export function findTextToolCalls(text: string): TextToolCalls | null {
  return extractDsmlToolCalls(text) ?? extractTextToolCall(text);
}

const DSML_BLOCK = /<｜DSML｜(tool_calls|calls)>([\s\S]*?)<｜\/DSML｜\1>/;
const DSML_INVOKE = /<｜DSML｜invoke name="([^"]*)">((?:(?!<｜DSML｜invoke )[\s\S])*?)<｜\/DSML｜invoke>/g;
const DSML_PARAMETER =
  /<｜DSML｜parameter name="([^"]*)"(?:\s+string="(true|false)")?\s*>((?:(?!<｜DSML｜parameter )[\s\S])*?)<｜\/DSML｜parameter>/g;

/** Calls in markup. An element that is not closed was cut off and is never run. */
export function extractDsmlToolCalls(text: string): TextToolCalls | null {
  const block = DSML_BLOCK.exec(text);
  if (!block) return null;
  const calls = Array.from(block[2]!.matchAll(DSML_INVOKE), ([, name, body], index) => ({
    id: `dsml-${Date.now()}-${index}`,
    name: name!,
    arguments: JSON.stringify(dsmlParameters(body!)),
  }));
  return calls.length > 0 ? { calls, cleaned: without(text, block.index, block[0].length).trim() } : null;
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
    return JSON.parse(value);
  } catch {
    return value;
  }
}

/** A call as a JSON object of the form `{"tool": name, "arguments": {…}}`. */
export function extractTextToolCall(text: string): TextToolCalls | null {
  const start = text.search(/\{\s*"tool"/);
  const length = start < 0 ? 0 : objectLength(text.slice(start));
  if (length === 0) return null;
  const call = jsonOrText(text.slice(start, start + length)) as { tool?: unknown; arguments?: unknown };
  if (typeof call.tool !== 'string' || !call.tool) return null;
  return {
    calls: [{ id: `text-${Date.now()}`, name: call.tool, arguments: JSON.stringify(call.arguments ?? {}) }],
    cleaned: without(text, start, length)
      .replace(/```(?:json)?\s*```/g, '')
      .trim(),
  };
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

const without = (text: string, start: number, length: number) =>
  text.slice(0, start) + text.slice(start + length);
