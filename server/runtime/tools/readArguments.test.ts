/*
 * Checks how written arguments are read before a tool runs, and how tools answer ids that don't
 * exist. The registry of one agent is copied into a list, and two tests walk through that list, so
 * a newly registered tool is covered without being named here. The table at the end pins single
 * readings and refusals. Calls that run a tool need the database and the backend from beforeAll;
 * reading arguments alone goes through readArguments.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { agentTools } from '../../../testing/agentTools.ts';
import { startBackend, type TestBackend } from '../../../testing/backend.ts';
import { initDb } from '../../models/db.ts';
import { setBackendPort } from '../../shared/loopback.ts';
import { saveRuntime } from '../../storage/settings/index.ts';

let backend: TestBackend;
// Hooks run after the module's own code, so the tools below are already registered when the
// database and the backend start.
beforeAll(async () => {
  initDb();
  backend = await startBackend();
  // The backend's port is known only once it runs, so it is taken from its address and handed to
  // the loopback module.
  setBackendPort(Number(new URL(backend.url).port));
});
// If startBackend has failed, there is no backend to dispose of, and the optional call keeps that
// first error from being joined by a second.
afterAll(() => backend?.[Symbol.asyncDispose]());

// Has to come before agentTools: the list of tools is taken while this module loads, and the table
// below expects web_search in it.
saveRuntime({ webSearch: { enabled: true } });
const { ctx, call } = agentTools({ memory: true });
interface Schema {
  properties: Record<string, { type: string; enum?: string[] }>;
  required?: string[];
}
const all = Array.from(ctx.tools.registry, ([name, { parameters, readArguments }]) => ({
  name,
  ...(parameters as Schema),
  // Passes a shallow copy, so a reader that adds or removes keys doesn't alter the case that a
  // failure message prints.
  read: (args: object) => readArguments!({ ...args }),
}));

test('every tool refuses an argument that it doesn’t have, and takes one without its ending', () => {
  for (const { name, properties, read } of all) {
    const known = Object.keys(properties);
    // Only strange may be named in the refusal: an explanation is dropped silently, and so is an
    // unknown argument that is null.
    const refused = () => read({ strange: 1, explanation: 'Why', other: null });
    // A tool without arguments has nothing that could have been meant, so it ignores whatever it
    // is given.
    if (known.length === 0) expect(refused()).toEqual({});
    else expect(refused, name).toThrow(`there is no strange. Arguments: ${known.join(', ')}.`);
    for (const argument of known) {
      // steps_json is tried as steps; a name without such an ending is tried as it stands. The
      // array must arrive unchanged under the full name, whatever type the schema gives, and
      // missing required arguments are no matter for the reader.
      const short = argument.replace(/_json(_str)?$/, '');
      expect(read({ [short]: [1] }), name).toEqual({ [argument]: [1] });
    }
  }
});

test('every tool refuses an id that doesn’t exist, and says where the right ones are', async () => {
  const tools = all.map(({ name }) => name).join('|');
  // What counts as help: a registered tool to use or call, or one of a few fixed phrases. The
  // space after the tool's name keeps a longer, unknown name from matching by its beginning.
  const way = new RegExp(
    `Use (${tools}) |Call (${tools}) |用 kb_tree |: none yet|Mini App not found: nope|\\[Available Agents\\]`,
  );
  // create_plandeck takes the id of a card that is yet to be made, so an unknown one is no mistake
  // there.
  const made = /^(create_plandeck|agent_browser|mail_)/;
  for (const { name, properties, required = [] } of all) {
    // Optional ids aren't tried, and a tool that requires none is skipped.
    const ids = required.filter(argument => /^id$|_id$/.test(argument));
    if (ids.length === 0 || made.test(name)) continue;
    // Builds values that pass as far as the lookup of the id. The index keeps ids apart: a tool
    // that requires two gets nope0 and nope1. Lists of steps or fields carry both name and title,
    // so that one example serves either.
    const exampleFor = (argument: string, index: number) => {
      const { type, enum: choices } = properties[argument]!;
      if (choices) return choices[0];
      if (argument.endsWith('_json'))
        return /steps|fields/.test(argument) ? '[{"name":"a","title":"a"}]' : '{}';
      return type === 'number' ? 0 : `nope${index}`;
    };
    const args = Object.fromEntries(
      required.map((argument, index) => [argument, exampleFor(argument, index)]),
    );
    // For other tools the lookup gives undefined, which spreads to nothing.
    const more = { set_node_contract: { produces: [] }, update_vnxapp: { title: 'New' } }[name];
    const answer = await call(name, { ...args, ...more });
    // Tools answer in English or in Chinese, so either wording will do.
    expect(answer, name).toMatch(/not found|不存在/);
    expect(answer, name).toMatch(way);
  }
});

// Each row has a tool, the arguments as a model writes them, and either the exact reading or a
// part of the refusal. An extra argument is dropped where it changes nothing, and refused where
// dropping it would hide a different intent: encoding UTF-8 goes, base64 is refused; append false
// goes, true is refused. Some values are converted too, such as the index '0' to 0 and 'True' to
// true.
test.each<[string, object, object | string]>([
  [
    'write_file',
    { path: 'a', content: 'b', encoding: 'UTF-8', append: false },
    { file_path: 'a', content: 'b' },
  ],
  ['write_file', { file_path: 'a', path: 'a', content: 'b' }, { file_path: 'a', content: 'b' }],
  ['write_file', { file_path: 'a', content: 'b', encoding: 'text' }, { file_path: 'a', content: 'b' }],
  ['write_file', { file_path: 'a', path: 'b', content: '' }, 'there is no path'],
  ['write_file', { file_path: 'a', content: 'b', append: true }, 'append_file adds to its end'],
  ['write_file', { file_path: 'a', content: 'YQ==', encoding: 'base64' }, 'there is no encoding'],
  ['kb_write', { doc_id: 'a', content: 'b', append: true }, 'mode "append" adds to the end'],
  ['shell_command', { command: 'ls', description: 'Lists', timeout: 9, cwd: '' }, { command: 'ls' }],
  ['feishu_cli', { args: ['calendar'], description: 'Lists' }, { args: ['calendar'] }],
  ['shell_command', { command: 'ls', cwd: '/tmp' }, 'as in: cd /the/folder && ls'],
  ['write_file', { path: 'a', content: '', mode: 'w', create_dirs: true }, { file_path: 'a', content: '' }],
  ['write_file', { path: 'a', content: '', mode: 'append' }, 'there is no mode'],
  ['append_file', { path: 'a', content: '', mode: 'a' }, { file_path: 'a', content: '' }],
  ['web_search', { query: 'q', max_results: 5 }, { query: 'q' }],
  ['kb_search', { query: 'q', top_k: 5 }, { query: 'q', limit: 5 }],
  ['claim_table_rows', { table_id: 't', limit: 5 }, 'there is no limit'],
  ['update_table_row', { row_id: 'r', tableId: 't', values: {} }, { row_id: 'r', values_json: {} }],
  ['list_node_tables', { node_id: 'n', table_id: 't' }, 'there is no table_id'],
  [
    'claim_table_rows',
    { tableId: 't', fieldId: 'f', node_id: 'n', mount_id: 'm' },
    { table_id: 't', field_id: 'f' },
  ],
  ['move_node', { node_id: 'n', pipelineId: 'p', index: '0' }, { node_id: 'n', pipeline_id: 'p', index: 0 }],
  ['edit_file', { path: 'a', newString: '', filePath: '' }, { file_path: 'a', new_string: '' }],
  ['run_table_rows', { table_id: 't', job_id: 'j', paid: '' }, 'there is no paid'],
  ['agent_browser_read', { target: 'page', ref: null, limit: '' }, { target: 'page' }],
  ['run_job', { job_id: 'j', user_input: 0 }, { job_id: 'j', user_input: 0 }],
  ['agent_browser_read', { target: 'page', ref: '', offset: 0, limit: 0 }, { target: 'page' }],
  [
    'edit_file',
    { file_path: 'a', old_string: 'b', new_string: '', replace_all: null },
    { file_path: 'a', old_string: 'b', new_string: '' },
  ],
  ['register_trigger', { times: '["09:00"]' }, { times: ['09:00'] }],
  [
    'mail_create_draft',
    {
      ...{ account_id: 'a', draft_id: 'd', mode: '', message_id: '', to: [], cc: '[]', bcc: [] },
      ...{ subject: '', text: 'New', html: '', attachment_ids: [] },
    },
    { account_id: 'a', draft_id: 'd', text: 'New' },
  ],
  ['mail_create_draft', { draft_id: 'd', cc: [] }, { draft_id: 'd', cc: [] }],
  ['mail_send_draft', { draft_id: 'd', account_id: 'a' }, { draft_id: 'd' }],
  ['edit_file', { file_path: 'a', replace_all: 'True' }, { file_path: 'a', replace_all: true }],
  ['add_table_field', { refTableId: 't', required: 'false' }, { ref_table_id: 't', required: false }],
  ['update_job_steps', { job_id: 'j', steps: [] }, { job_id: 'j', steps_json: [] }],
  ['update_job_steps', { job_id: 'j', steps: [], steps_json: null }, { job_id: 'j', steps_json: [] }],
  ['update_job_steps', { job_id: 'j', steps: [], steps_json: '[{}]' }, 'there is no steps'],
  ['update_vnxapp', { app_id: 'a', icon: null }, { app_id: 'a', icon: null }],
  ['list_library_entries', { library_id: 'l', batch_id: 'b' }, { library_id: 'l', batch_id: 'b' }],
  ['mail_search', { query: '', from: 'ann' }, 'from:ann'],
  ['register_trigger', { at: '2030-01-05T09:00', repeat: 'daily' }, 'at comes once'],
])('%s understands %j as %j', (name, written, meant) => {
  // A row whose tool isn't registered fails here, as nothing is found to take the reader from.
  const { read } = all.find(tool => tool.name === name)!;
  // A text stands for a refusal that contains it. toEqual disregards keys set to undefined, so a
  // dropped argument may be either absent or undefined.
  if (typeof meant === 'string') expect(() => read(written)).toThrow(meant);
  else expect(read(written)).toEqual(meant);
});
