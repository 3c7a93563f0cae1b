import { expect, test } from 'vitest';
import { formatPersona } from './format.ts';
import { parseAgentMd, parsePersona, type StoredAgent } from './index.ts';

const withLine = (line: string) => parsePersona(`---\n${line}\n---\n`);

test.each([
  ['name: Ada', { name: 'Ada' }],
  ["name: 'Ada'", { name: "'Ada'" }],
  ['name: 007', { name: '007' }],
  ['name: 7', { name: 7 }],
  ['name: 12345678901234567890', { name: '12345678901234567890' }],
  ["goal: ''", { goal: null }],
  ['goal: null', { goal: null }],
  ['goal: a: b', { goal: 'a: b' }],
  ['goal: [urgent] ship it', { goal: '[urgent] ship it' }],
  ['memory: false', { memory: false }],
  ['contextLength: 0.5', { contextLength: '0.5' }],
  ["tools: ['read_file', 'web_search']", { tools: ['read_file', 'web_search'] }],
  ['tools: [read_file]', { tools: [] }],
  ['maxIter: 25\nmaxIter: 30', { maxIter: 30 }],
  ['  name: Ada\n- x\nfirst-name: Ada\nbackstory: front', {}],
])('reads the front matter line %j', (line, values) => {
  expect(withLine(line)).toEqual({ ...values, backstory: '', experience: '' });
});

test('divides the body, whatever the line ends', () => {
  const text =
    '---\nname: Ada\n---\n\n# Backstory\n\nBorn.\n\n# Experience \n\nLearnt.\n# Experience\nMore.\n';
  const persona = { name: 'Ada', backstory: 'Born.', experience: 'Learnt.\n# Experience\nMore.' };
  expect(parsePersona(text)).toEqual(persona);
  expect(parsePersona(text.replaceAll('\n', '\r\n'))).toEqual(persona);
  // Some editors on Windows begin a file with a mark.
  expect(parsePersona(`\uFEFF${text}`)).toEqual(persona);
  expect(parsePersona('---\n\n---\nOnly a story.')).toEqual({ backstory: 'Only a story.', experience: '' });
});

test('keeps a story that holds the line of the next section', () => {
  const backstory = 'I write letters:\n# Experience\nTen years.\n\\# Experience';
  const agent = {
    id: 'agent-007',
    name: 'Ada',
    backstory,
    experience: 'Learnt.\n# Experience',
  } as StoredAgent;
  expect(parsePersona(formatPersona(agent))).toMatchObject({ backstory, experience: agent.experience });
});

test.each(['', 'name: Ada', '\n---\nname: Ada\n---\n', '---\n---\n', '---\nname: Ada\n'])(
  'finds no persona in %j',
  text => expect(parsePersona(text)).toBeNull(),
);

test.each(['', '.', '..', '../agents/agent-001', 'a\\b', 'a\0b', 'missing'])(
  'finds no agent with the id %j',
  id => expect(parseAgentMd(id)).toBeNull(),
);
