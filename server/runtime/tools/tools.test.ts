import { expect, test } from 'vitest';
import { agentTools } from '../../../testing/agentTools.ts';
import { saveRuntime } from '../../storage/settings/index.ts';
import { estimateToolsTokens } from '../window/tokens.ts';

const SCRIPTS = ['run_script', 'shell_command'];
const FILES = ['read_file', 'write_file', 'edit_file', 'list_directory'];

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
    saveRuntime({ webSearch: { enabled: search } });
    const names = agentTools(persona).names();
    expect(names).toEqual(expect.arrayContaining(present));
    expect(names.filter(name => without.includes(name))).toEqual([]);
  },
);

test('a changed persona takes its tools away at the next turn, and nobody else’s', () => {
  const { ctx, names } = agentTools({ tools: ['list_skills', 'append_file'] });
  const foreign = { description: '', parameters: {}, execute: () => '' };
  ctx.tools.register('search_memory', foreign);
  const before = names();
  ctx.tools.register('append_file', foreign);
  agentTools({ tools: ['list_skills'], allowScriptExecution: 'disabled' }, ctx);
  expect(before.filter(name => !names().includes(name))).toEqual(SCRIPTS);
  expect(ctx.tools.registry.get('append_file')).toBe(foreign);
});

test('the schemas of all tools stay small: they go into every request', () => {
  saveRuntime({ webSearch: { enabled: true } });
  const { ctx } = agentTools();
  const schemas = ctx.tools.schemas();
  const sizes = schemas.map(schema => [schema.function.name, estimateToolsTokens([schema])]);
  const total = estimateToolsTokens(schemas);
  console.log(`${schemas.length} built-in tools take ${total} tokens:`, Object.fromEntries(sizes));
  expect(total).toBeLessThan(20_000);
});
