// @vitest-environment jsdom
import { expect, test } from 'vitest';
import { categoriesOf } from './gallery.ts';
import { sectionOf } from './importing/agents.ts';
import { readTemplate } from './template.ts';

const template = (more: object = {}) => readTemplate({ id: 'a', type: 'agent', name: 'Ada', ...more });

test('categories come in the order of the company, and the others behind them', () => {
  // D has no template and isn't listed, the empty category is dropped, and A appears once. 2 comes
  // before C though it stands later in the input, so the rest is sorted.
  const templates = ['C', 'A', '', '2', 'B', 'A'].map(category => template({ category }));
  expect(categoriesOf(templates, ['B', 'A', 'D'])).toEqual(['B', 'A', '2', 'C']);
});

test.each([
  ['a list', ['a', 'b'], ['a', 'b']],
  ['its text', '["a","b"]', ['a', 'b']],
  ['what people type', 'a, b', ['a', 'b']],
  ['a number', 2024, ['2024']],
  ['nothing', null, []],
])('tags are read from %s', (_name, tags, read) => {
  // The number isn't a list, so it becomes the text `2024` and is split like typed tags, into one.
  expect(template({ tags }).tags).toEqual(read);
});

test('an agent has the sections that its text has, with all below their headings', () => {
  const text = 'Ada\n#  backstory \nBorn in 1815\n## Later\nWrote a program\n# Experience\nMany years';
  expect(sectionOf(text, 'Backstory', 'Experience')).toBe('Born in 1815\n## Later\nWrote a program');
  expect(sectionOf(text, 'Experience', 'Backstory')).toBe('Many years');
  // A heading of the second level doesn't open a section, just as `## Later` above doesn't end
  // one.
  expect(sectionOf('## Backstory\nNone', 'Backstory', 'Experience')).toBe('');
});
