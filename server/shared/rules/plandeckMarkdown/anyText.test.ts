/*
 * Puts lines that look like the structure of a card into its long texts, and checks that they come
 * back word for word. Each line goes through cardWith into a card, which is written as Markdown
 * and read again with both kinds of line ends. Then one member at a time is changed from a
 * harmless text to the difficult one, in Markdown that also holds notes of people. The result must
 * read as the whole card and still have the notes.
 */
import { expect, test } from 'vitest';
import type { Plandeck } from '../../records/plandecks.ts';
import { changePlandeckMd, parsePlandeckMd, toPlandeckMd } from './index.ts';

/**
 * The line that has its backslash already shows that escaping can be undone without taking away a
 * backslash of the text itself.
 */
const LINES = [
  ...[
    '# install',
    '## Workflow',
    '## 资源',
    '### Step 1: Go',
    '### Error',
    '#',
    '\\## Rules',
    '---',
    '- - -',
  ],
  ...[
    '- **Input**: none',
    '- **Guests**: all',
    '* **类型**：文件',
    '- **Tool**',
    '- ask',
    '1. Ask',
    '| a | b |',
  ],
  ...['```', 'input conventions', 'Agent: Ada', 'id: PD-009', '<!-- note', '-', '　　说明：', '-----'],
];

/**
 * With two steps, a text that ran over its end would damage the next one. A convention is also
 * named like the heading of its own section.
 */
const cardWith = (text: string): Plandeck => {
  const step = { description: text, action: text, tool: text, input: text, output: text, checkpoint: text };
  return {
    ...{ id: 'PD-001', name: 'Card', agent: 'ada', category: 'Office', version: 'v1.0', tags: ['a'] },
    // It has no indentation and no blank lines.
    description: text.replace(/\s*\n\s*/g, '\n').trim(),
    resources: [{ name: 'Data', type: text, source: text, path: text, purpose: text }, 'a printer'],
    workflow: [
      { index: 1, name: 'Ask', ...step },
      { index: 2, name: 'Write', ...step },
    ],
    conventions: {
      input: [{ One: text, 'Input conventions': text }, { 三: text }],
      output: [{ Form: text }],
      errorHandling: [],
    },
    appInputs: [{ key: 'week', label: text, type: 'text', required: true }],
  };
};

/** What only people read stands between the fields, too. */
const withNotes = (markdown: string) =>
  markdown
    .replace('\n- **Checkpoint**', '\n- **Hint**: Ask Bob$&')
    .replace('\n## Execution C', '\n## Notes\n\nMine\n$&');

test.each(LINES)('every field keeps a text with the line %j word for word, whatever else changes', line => {
  // The first text has the line bare, indented by spaces and by a tab, and with spaces at its end;
  // the second begins with an indentation.
  for (const text of [`First:\n${line}\n\n    ${line}\n\t${line}  \n\nlast`, `    ${line}\n${line}`]) {
    const card = cardWith(text);
    const markdown = toPlandeckMd(card);
    expect(parsePlandeckMd(markdown)).toEqual(card);
    expect(parsePlandeckMd(markdown.replaceAll('\n', '\r\n'))).toEqual(card);
    const other = cardWith('Other');
    for (const member of ['description', 'resources', 'workflow', 'conventions', 'appInputs'] as const) {
      // Only this member starts out as the other text, so its edit has to find its place among
      // difficult lines in all the rest.
      const before = { ...card, [member]: other[member] };
      const changed = changePlandeckMd(withNotes(toPlandeckMd(before)), before, card);
      expect(changed).toMatch(/Ask Bob[\s\S]*Mine/);
      expect(parsePlandeckMd(changed)).toEqual(card);
    }
  }
});
