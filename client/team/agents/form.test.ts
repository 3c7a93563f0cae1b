// @vitest-environment jsdom
import { expect, test } from 'vitest';
import { type AgentForm, LEGACY_MODEL, toAgentFields, toAgentForm } from './form.ts';

/**
 * The key is masked, as the form gets it for a stored one.
 */
const ownModel = { llm: 'old', llmUrl: 'http://models.test', llmApiKey: '***', llmProvider: 'openai' };
const noOwnModel = { llm: null, llmUrl: null, llmApiKey: null, llmProvider: null };
const save = (form: AgentForm) => toAgentFields(form);

test('an agent is saved as it was opened', () => {
  // An llmId that isn't LEGACY_MODEL is kept, even when no list knows it, and the four fields of
  // an own model are sent as null.
  const agent = {
    name: 'Ada',
    role: 'Writer',
    goal: 'Notes',
    tools: ['read_file', 'web_search'],
    contextLength: 32_000,
    llmId: 'gone',
    backstory: 'b',
    experience: 'e',
    allowScriptExecution: 'disabled' as const,
  };
  expect(save(toAgentForm(agent))).toEqual({ ...agent, ...noOwnModel });
});

test('what a persona file can only hint at becomes a text', () => {
  // The experience is one of the UNWRITTEN placeholders, which the form shows as empty.
  const form = toAgentForm({ name: 7, goal: null, tools: null, experience: '(暂无经验积累)' });
  expect(form).toMatchObject({ name: '7', goal: '', tools: '', experience: '' });
});

// Both the ASCII and the full-width comma separate; blanks and empty parts are dropped.
test.each([
  ['', []],
  [', a ,,b ', ['a', 'b']],
  ['a，b', ['a', 'b']],
])('the tools "%s" are saved as %j', (tools, list) => {
  expect(save({ ...toAgentForm(), tools }).tools).toEqual(list);
});

// Number('') is 0, so all three fail the test for more than 0 and become null.
test.each(['' as const, 0, -5])('the context length "%s" means the global one', contextLength => {
  expect(save({ ...toAgentForm(), contextLength }).contextLength).toBeNull();
});

test('an agent keeps a model of its own, and its key, until another is chosen', () => {
  const form = toAgentForm(ownModel);
  expect(form.llmId).toBe(LEGACY_MODEL);
  const { llmApiKey, ...kept } = ownModel;
  expect(save(form)).toMatchObject({ ...kept, llmId: null });
  // The field has to be missing: null would replace the stored key.
  expect(save(form)).not.toHaveProperty('llmApiKey');
  expect(save({ ...form, llmApiKey: 'new' }).llmApiKey).toBe('new');
  // Here null is sent for the key too, so it goes with its model.
  expect(save({ ...form, llmId: 'a' })).toMatchObject({ ...noOwnModel, llmId: 'a' });
});
