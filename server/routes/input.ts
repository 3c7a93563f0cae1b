import { isRecord } from '../shared/isRecord.ts';
import { Refusal } from '../shared/refusal.ts';
import type { RequestResult } from '../validation.ts';

interface Shapes {
  text: string;
  number: number;
  list: unknown[];
  texts: string[];
  object: Record<string, unknown>;
  objects: Record<string, unknown>[];
}

type Shape = keyof Shapes;
type Body = Record<string, unknown>;
type Members<Expected extends Record<string, Shape>> = {
  -readonly [Name in keyof Expected]?: Shapes[Expected[Name]] | null;
};

const isShape: { [Name in Shape]: (value: unknown) => boolean } = {
  text: value => typeof value === 'string',
  number: value => typeof value === 'number',
  list: Array.isArray,
  texts: value => Array.isArray(value) && value.every(isShape.text),
  object: isRecord,
  objects: value => Array.isArray(value) && value.every(isRecord),
};

const names: Record<Shape, string> = {
  text: 'a text',
  number: 'a number',
  list: 'a list',
  texts: 'a list of texts',
  object: 'an object',
  objects: 'a list of objects',
};

/**
 * The body of a request whose named members have these shapes, as far as it has them:
 * `const { title, tags } = expectShapes(req.body, { title: 'text', tags: 'texts' })`. Another shape is refused.
 */
export function expectShapes<const Expected extends Record<string, Shape>>(
  body: Body,
  expected: Expected,
): Members<Expected> & Body {
  for (const [name, shape] of Object.entries(expected)) {
    const value = body[name] ?? null;
    if (value !== null && !isShape[shape](value)) throw new Refusal(400, `"${name}" must be ${names[shape]}`);
  }
  return body as Members<Expected> & Body;
}

/** Refuses a request in which fields are missing or wrong, and says which. */
export function refuseInvalid({ valid, errors }: RequestResult): void {
  if (!valid) throw new Refusal(400, 'Invalid request', { form: 'error', details: { details: errors } });
}

/** A whole number above zero from a query parameter, else the default. */
export function countOf(value: unknown, fallback: number): number {
  const count = Number.parseInt(String(value), 10);
  return count > 0 ? Math.min(count, Number.MAX_SAFE_INTEGER) : fallback;
}

/** What a message says; other things than text are kept as JSON. */
export function contentText(content: unknown): string {
  return typeof content === 'string' ? content : JSON.stringify(content);
}

/** The agent browser acts in the chat that a turn came from, so a message can't claim another one. */
export function isSessionOf({ chatSessionId, agentId }: Body): boolean {
  return !chatSessionId || chatSessionId === `p2p-${agentId}`;
}
