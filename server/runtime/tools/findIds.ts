/** What tells the ids of each kind. */
const LISTS: Record<string, string> = {
  node: 'list_businesses',
  pipeline: 'list_businesses',
  mount: 'list_businesses',
  table: 'list_businesses',
  field: 'list_node_tables',
  row: 'list_table_rows',
  job: 'list_jobs',
  workflow: 'list_jobs',
  hook: 'list_triggers',
  plandeck: 'list_agent_plandecks',
  'kb doc': 'kb_tree',
  'mcp server': 'list_mcp_servers',
  skill: 'list_skills',
  agent: 'the [Available Agents] section of your system prompt',
};
const MISSING = new RegExp(`\\b(${Object.keys(LISTS).join('|')})\\b[^:.]* not found(: [^.]*)?\\.?$`, 'i');

/** A refusal of something that there isn't, with the way to what there is: the next call is right then. */
export function withWay(refusal: string): string {
  const kind = MISSING.exec(refusal)?.[1]?.toLowerCase();
  return kind ? `${refusal.replace(/\.$/, '')}. Use ${LISTS[kind]} to find ${kind} ids.` : refusal;
}
