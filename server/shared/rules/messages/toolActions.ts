import { newestFitting } from '../text/newestFitting.ts';
import { oneLine } from '../text/oneLine.ts';

/** A tool call of an agent, for those who go on with its work. */
export interface ToolAction {
  tool: string;
  /** The arguments as JSON text. */
  params: string;
  /** Null for a call that was cut off: nobody knows whether it has taken effect. */
  result: string | null;
  ok: boolean;
}

const READING_TOOLS = new Set(
  `read_file list_directory read_skill list_skills web_search search_memory search_conversation read_conversation
  list_jobs get_job_steps list_agent_plandecks list_triggers wait_for_subagents connector_status list_mcp_servers
  mail_search mail_read agent_browser_open agent_browser_snapshot agent_browser_read agent_browser_wait
  list_businesses list_node_tables list_table_rows get_table_aggregate get_node_contract list_node_knowledge
  map_knowledge_list map_knowledge_search map_knowledge_read
  get_vnxapp get_vnxapp_runtime get_vnxapp_runtime_logs vnxapp_browser_snapshot
  kb_tree kb_read kb_search list_libraries get_library_schema list_library_entries get_library_entry
  search_library search_libraries resolve_library_reference`.split(/\s+/),
);

/** Whether a call may have changed something: also a command or a tool of an MCP server, which nobody can tell. */
export const mayChange = (tool: string): boolean => !READING_TOOLS.has(tool);

/** How much of a call is told: so much that all fit. What it was about matters longer than its result. */
const WIDTHS = [
  { params: 400, result: 400 },
  { params: 200, result: 100 },
  { params: 120, result: 20 },
];

/** One line for each action, the oldest first. When there is no room for all, the oldest are only counted. */
export function describeActions(actions: ToolAction[], maxChars: number): string {
  const written = WIDTHS.map(width => actions.map(action => describe(action, width)));
  const lines = written.find(texts => texts.join('\n').length <= maxChars) ?? written.at(-1)!;
  const shown = newestFitting(lines, maxChars);
  const left = Map.groupBy(actions.slice(0, -shown.length), ({ tool }) => tool);
  const counted = [...left].map(([tool, calls]) => `${tool} × ${calls.length}`).join('、');
  return [...(counted ? [`- （更早的操作，详情从略）${counted}`] : []), ...shown].join('\n');
}

function describe({ tool, params, result, ok }: ToolAction, width: (typeof WIDTHS)[number]): string {
  const end =
    result === null
      ? '执行时被中断，结果未知'
      : `${ok ? '' : '失败：'}${oneLine(result, width.result) || '（无输出）'}`;
  return `- ${tool} ${cutArguments(params, width.params)} → ${end}`;
}

function cutArguments(json: string, width: number): string {
  try {
    const args = JSON.parse(json);
    return oneLine(shortArguments(args, width / Math.min(Object.keys(args).length || 1, 4)), width);
  } catch {
    return oneLine(json, width);
  }
}

/** As JSON. Each text loses its end by itself, so that a long one doesn't hide to whom it was sent. */
export function shortArguments(args: unknown, width: number): string {
  return JSON.stringify(args, (_, value) => (typeof value === 'string' ? oneLine(value, width) : value));
}
