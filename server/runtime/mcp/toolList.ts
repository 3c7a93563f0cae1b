import { t } from '../../i18n/index.ts';
import { isRecord } from '../../shared/isRecord.ts';
import { type Parameters, readParameters } from './parameters/index.ts';

/** No model finds its way among more. */
const MAX_TOOLS = 1000;
const MAX_PAGES = 50;

export interface McpTool {
  name: string;
  description?: string;
  parameters?: Parameters;
  /** Its server says that it changes nothing. */
  onlyReads?: true;
}

interface ToolList {
  tools: McpTool[];
  /** Names of tools that can't be offered to any model. */
  unusable: string[];
}

/** Asks a server for its tools, page by page. */
export async function readToolList(
  ask: (params: object) => Promise<Record<string, unknown>>,
): Promise<ToolList> {
  const tools: McpTool[] = [];
  const unusable: string[] = [];
  let cursor: unknown;
  for (let page = 0; page < MAX_PAGES; page++) {
    const answer = await ask(cursor ? { cursor } : {});
    if (!Array.isArray(answer.tools)) throw new Error(t('mcp.brokenToolList'));
    for (const tool of answer.tools.map(readTool)) {
      if (typeof tool === 'string') unusable.push(tool);
      else if (tool) tools.push(tool);
    }
    if (tools.length > MAX_TOOLS) throw new Error(t('mcp.tooManyTools', { max: MAX_TOOLS }));
    cursor = answer.nextCursor;
    if (!cursor) break;
  }
  return { tools, unusable };
}

/** One tool that a model's provider doesn't accept would make it refuse every request: what is broken is left out. */
function readTool(tool: unknown): McpTool | string | null {
  if (!isRecord(tool) || typeof tool.name !== 'string' || !tool.name) return null;
  const { name, description, inputSchema, annotations } = tool;
  const parameters = isRecord(inputSchema) ? readParameters(inputSchema) : undefined;
  if (parameters === null) return name;
  return {
    name,
    ...(typeof description === 'string' && { description }),
    ...(parameters && { parameters }),
    ...(isRecord(annotations) && annotations.readOnlyHint === true && { onlyReads: true }),
  };
}
