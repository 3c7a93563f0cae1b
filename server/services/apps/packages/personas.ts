const MODEL_LINE = /^(?:llm|llmUrl|llmApiKey|llmProvider)\s*:/;

/** The file of an agent without the model that it speaks through: another workbench has its own. */
export const withoutModel = (persona: string): string =>
  persona
    .split('\n')
    .filter(line => !MODEL_LINE.test(line))
    .join('\n');

const SCRIPTS_LINE = /^allowScriptExecution\s*:/;
const isModel = (line: string): boolean => MODEL_LINE.test(line) || line.startsWith('llmId:');
const isScripts = (line: string): boolean => SCRIPTS_LINE.test(line);

/** The file with what the user decides about an agent, as `known` says it: its model, and whether it may run scripts. */
export const withSettingsOf = (persona: string, known: string): string =>
  withLinesOf(persona, known, line => isModel(line) || isScripts(line));

export const withScriptsOf = (persona: string, known: string): string =>
  withLinesOf(persona, known, isScripts);

function withLinesOf(persona: string, known: string, isMeant: (line: string) => boolean): string {
  const [head = ''] = known.replaceAll('\r\n', '\n').split('\n---');
  const own = head.split('\n').filter(isMeant);
  const lines = persona.replaceAll('\r\n', '\n').split('\n');
  // Whatever stands behind the dashes, the head ends there.
  const end = /^\uFEFF?---$/.test(lines[0]!)
    ? lines.findIndex((line, place) => place > 0 && line.startsWith('---'))
    : -1;
  // Without a head, nothing would be said about the agent, and it could do everything.
  if (end < 0) return own.length > 0 ? ['---', ...own, '---', persona].join('\n') : persona;
  return [...lines.slice(0, end).filter(line => !isMeant(line)), ...own, ...lines.slice(end)].join('\n');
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
