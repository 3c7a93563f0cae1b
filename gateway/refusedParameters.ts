export type RequestBody = Record<string, unknown>;

/** What a vendor may not know, or not allow for a model; every request works without them. */
const OPTIONAL = [
  'temperature',
  'max_tokens',
  'max_completion_tokens',
  'reasoning_effort',
  'thinking',
  'stream_options',
];

/** What else vendors call a parameter. */
const OTHER_NAMES: Record<string, string[]> = { reasoning_effort: ['thinking', 'effort'] };

/** How vendors say that a parameter, or its value, is the reason. */
const REASONS =
  /unsupported|not support|unrecognized|unknown|unexpected|extra input|not (permitted|allowed)|too large|range|at most|exceed/i;

/** The optional parameter that a vendor's refusal is about; null when it is about something else. */
export function refusedParameter(body: RequestBody, refusal: string): string | null {
  // Missing reasoning is something that the caller can add.
  if (!REASONS.test(refusal) || refusal.includes('reasoning_content')) return null;
  const isNamed = (name: string) => {
    const names = [name, ...(OTHER_NAMES[name] ?? [])];
    return new RegExp(`\\b(${names.join('|')})\\b`, 'i').test(refusal);
  };
  return OPTIONAL.find(name => body[name] !== undefined && isNamed(name)) ?? null;
}

export function withoutParameter(body: RequestBody, name: string): RequestBody {
  const { [name]: value, ...rest } = body;
  // Newer models know the limit by another name, and refuse that in turn if they don't.
  return name === 'max_tokens' && value !== undefined ? { ...rest, max_completion_tokens: value } : rest;
}
