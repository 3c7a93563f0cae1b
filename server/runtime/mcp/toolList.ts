import { t } from '../../i18n/index.ts';
import { isRecord } from '../../shared/isRecord.ts';

/** No model finds its way among more. */
const MAX_TOOLS = 1000;
const MAX_PAGES = 50;

export interface McpTool {
  name: string;
  description?: string;
  inputSchema?: Record<string, unknown>;
}

/** Asks a server for its tools, page by page. */
export async function readToolList(
  ask: (params: object) => Promise<Record<string, unknown>>,
): Promise<McpTool[]> {
  const tools: McpTool[] = [];
  let cursor: unknown;
  for (let page = 0; page < MAX_PAGES; page++) {
    const answer = await ask(cursor ? { cursor } : {});
    if (!Array.isArray(answer.tools)) throw new Error(t('mcp.brokenToolList'));
    tools.push(...answer.tools.flatMap(readTool));
    if (tools.length > MAX_TOOLS) throw new Error(t('mcp.tooManyTools', { max: MAX_TOOLS }));
    cursor = answer.nextCursor;
    if (!cursor) break;
  }
  return tools;
}

/** One tool that a model's provider doesn't accept would make it refuse every request: what is broken is left out. */
function readTool(tool: unknown): McpTool[] {
  if (!isRecord(tool) || typeof tool.name !== 'string' || !tool.name) return [];
  const { name, description, inputSchema } = tool;
  return [
    {
      name,
      ...(typeof description === 'string' && { description }),
      ...(isRecord(inputSchema) && { inputSchema: asObjectSchema(inputSchema) }),
    },
  ];
}

function asObjectSchema({
  properties,
  required,
  ...schema
}: Record<string, unknown>): Record<string, unknown> {
  const entries = Object.entries(isRecord(properties) ? properties : {});
  // `true` stands for anything, which not every provider knows.
  const named = Object.fromEntries(entries.map(([name, schema]) => [name, isRecord(schema) ? schema : {}]));
  return {
    ...schema,
    type: 'object',
    properties: named,
    ...(Array.isArray(required) && { required: required.filter(name => Object.hasOwn(named, name)) }),
  };
}
