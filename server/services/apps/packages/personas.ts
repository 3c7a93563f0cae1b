const MODEL_LINE = /^(?:llm|llmUrl|llmApiKey|llmProvider)\s*:/;

/** The file of an agent without the model that it speaks through: another workbench has its own. */
export const withoutModel = (persona: string): string =>
  persona
    .split('\n')
    .filter(line => !MODEL_LINE.test(line))
    .join('\n');

/** The file with the model that the agent speaks through here, as `known` names it. */
export function withModelOf(persona: string, known: string): string {
  const isModel = (line: string) => MODEL_LINE.test(line) || line.startsWith('llmId:');
  const [head = ''] = known.replaceAll('\r\n', '\n').split('\n---');
  const own = head.split('\n').filter(isModel);
  const lines = persona.replaceAll('\r\n', '\n').split('\n');
  const end = lines.indexOf('---', 1);
  if (end < 0) return persona;
  return [...lines.slice(0, end).filter(line => !isModel(line)), ...own, ...lines.slice(end)].join('\n');
}

/** The value of a line such as `name: …`, as it is written. */
export const lineOf = (persona: string, name: string): string =>
  new RegExp(`^${name}:[^\\S\\n]*(.*)$`, 'm').exec(persona)?.[1]?.trim() ?? '';

/** The tools that the file of an agent names. */
export function toolsOf(persona: string): string[] {
  const value = lineOf(persona, 'tools');
  if (!value.startsWith('[')) return value.split(/[,，]/).map(trimmed).filter(Boolean);
  try {
    const names: unknown = JSON.parse(value);
    return Array.isArray(names) ? names.map(String) : [];
  } catch {
    return [];
  }
}

const trimmed = (name: string): string => name.trim();
