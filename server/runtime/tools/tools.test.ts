/*
 * Checks which built-in tools an agent ends up with, given its persona, the settings and the room
 * a request has. Each case registers tools on a context and compares the names found there. Two
 * tests register a second time on the same context, because registration must also take away tools
 * that no longer belong. The last test holds the combined size of the schemas under a limit.
 */
import { expect, test } from 'vitest';
import { agentTools } from '../../../testing/agentTools.ts';
import { changeConfig, saveRuntime } from '../../storage/settings/index.ts';
import { estimateToolsTokens } from '../window/tokens.ts';
import { registerBuiltinTools, type ToolRoom, type TurnSubject } from './index.ts';

const SCRIPTS = ['run_script', 'shell_command'];
const FILES = ['read_file', 'write_file', 'edit_file', 'list_directory'];

// No persona or an empty list restricts nothing. A list that names tools still leaves the file and
// script tools in, and naming web_search brings it even with search switched off. Disabled script
// execution wins over a list that names run_script. A listed name that is no built-in tool adds
// nothing.
test.each([
  { persona: null, without: ['web_search'] },
  { persona: { tools: [] }, search: true, with: ['web_search', 'append_file', 'read_skill'] },
  {
    persona: { tools: ['read_skill', 'vnxapp_browser_open'] },
    with: ['read_skill', ...FILES, ...SCRIPTS],
    without: ['write_skill', 'append_file', 'write_file_safe', 'web_search', 'vnxapp_browser_open'],
  },
  { persona: { tools: ['web_search'] }, with: ['web_search'] },
  { persona: { tools: ['run_script'], allowScriptExecution: 'disabled' as const }, without: SCRIPTS },
])(
  'an agent with $persona gets its tools',
  ({ persona, search = false, with: present = [], without = [] }) => {
    // Written for each case, also with false, so that a case that enabled search does not affect
    // the next.
    saveRuntime({ webSearch: { enabled: search } });
    const names = agentTools(persona).names();
    expect(names).toEqual(expect.arrayContaining(present));
    // Filtering rather than testing a flag makes a failure show the names that should be gone.
    expect(names.filter(name => without.includes(name))).toEqual([]);
  },
);

test('a changed persona takes its tools away at the next turn, and nobody else’s', () => {
  const { ctx, names } = agentTools({ tools: ['list_skills', 'append_file'] });
  const foreign = { description: '', parameters: {}, execute: () => '' };
  ctx.tools.register('search_memory', foreign);
  const before = names();
  // Takes over the name of a built-in tool. The second registration no longer grants append_file,
  // yet must leave this one alone because it now belongs to someone else.
  ctx.tools.register('append_file', foreign);
  agentTools({ tools: ['list_skills'], allowScriptExecution: 'disabled' }, ctx);
  // Of all that was there before, just the script tools may vanish; search_memory and the replaced
  // append_file stay.
  expect(before.filter(name => !names().includes(name))).toEqual(SCRIPTS);
  expect(ctx.tools.registry.get('append_file')).toBe(foreign);
});

/**
 * One tool stands for its whole family. The order of the keys matters, as the kept families are
 * joined in it and compared with the text in 'left'.
 */
const FAMILIES = {
  files: 'read_file',
  messages: 'notify_user',
  triggers: 'register_trigger',
  mail: 'mail_search',
  tables: 'claim_table_rows',
  documents: 'kb_read',
  libraries: 'search_library',
  servers: 'add_mcp_server',
};

// With 4900 tokens only files and messages remain by default. A used kb_write, a node or a tool
// named in the text each saves one more family at that same size. Files and messages stay even
// when the room is 0.
test.each<{
  when: string;
  room: Partial<ToolRoom>;
  subject?: Partial<TurnSubject>;
  twin?: boolean;
  left: string;
}>([
  {
    when: 'nothing is set up',
    room: { tools: 57 },
    left: 'files messages triggers documents libraries servers',
  },
  {
    when: 'all of it is in use',
    room: { tools: 68 },
    twin: true,
    left: 'files messages triggers tables documents',
  },
  { when: 'the window is small', room: { tokens: 4900 }, left: 'files messages' },
  {
    when: 'the agent has worked on a document',
    room: { tokens: 4900 },
    subject: { usedTools: new Set(['kb_write']) },
    left: 'files messages documents',
  },
  {
    when: 'it works for a node',
    room: { tokens: 4900 },
    subject: { nodeId: 'n' },
    left: 'files messages tables',
  },
  {
    when: 'a trigger wakes it for a table',
    room: { tokens: 4900 },
    subject: { text: '调用 claim_table_rows' },
    left: 'files messages tables',
  },
  { when: 'there is no room at all', room: { tools: 0 }, left: 'files messages' },
])('the tools that matter least give way when $when', ({ room, subject, twin = false, left }) => {
  // Set before the tools are registered, and in every case, so that no case inherits the feature
  // of another.
  changeConfig({ features: { lightApp: false, businessMap: twin } });
  const { ctx, names } = agentTools();
  const all = names();
  // Registers again on the filled context, now with limits, and returns the names that had to go.
  // Limits a case doesn't set are infinite, so each case tests one measure alone.
  const missing = registerBuiltinTools(
    ctx,
    { agentId: 'a1', agent: null },
    {
      room: { tools: Infinity, tokens: Infinity, ...room },
      subject: { text: '', usedTools: new Set(), ...subject },
    },
  );
  const kept = Object.entries(FAMILIES).flatMap(([family, tool]) => (names().includes(tool) ? family : []));
  expect(kept.join(' ')).toBe(left);
  expect(all).toEqual(expect.arrayContaining(missing));
  // A name reported as missing must really be gone. mail_search is absent in every case, but must
  // not be reported as squeezed out.
  expect(missing.filter(name => names().includes(name) || name === 'mail_search')).toEqual([]);
});

test('the schemas of all tools stay small: they go into every request', () => {
  saveRuntime({ webSearch: { enabled: true } });
  const { ctx } = agentTools();
  const schemas = ctx.tools.schemas();
  // Measured one by one so that the log shows which tool grew when the total breaks the limit.
  const sizes = schemas.map(schema => [schema.function.name, estimateToolsTokens([schema])]);
  const total = estimateToolsTokens(schemas);
  console.log(`${schemas.length} built-in tools take ${total} tokens:`, Object.fromEntries(sizes));
  expect(total).toBeLessThan(20_000);
});
