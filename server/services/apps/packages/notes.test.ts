/*
 * Checks both directions of the notes: withoutNotes empties the chapters on the user and the
 * experience but keeps their headings, and withNotesOf puts the notes of a known file into a newer
 * one. The first two tables mark the border between headings about the user and those that merely
 * begin with such a word.
 */
import { expect, test } from 'vitest';
import { withNotesOf, withoutNotes } from './notes.ts';

test.each([
  ['## §3 USER 雇主索引', '- 称呼：老陈\n\n# Mia\n\n## Family\n\n- two\n', '## §4 IDENTITY 谈吐人设'],
  ['## §3 USER Employer index', '- Call her Ann\n', '## §4 IDENTITY'],
  ['## 3. About the user', '### Family\n\ntwo\n', '## 4. Tone'],
  ['### 关于用户', '两个孩子\n', '## 工作协议'],
  ['## User profile – Ann', '- Call her Ann\n', '## Tone'],
  ['## Notes about the user', '- Call her Ann\n', '## Tone'],
  ['## **User: Ann**', '- two children\n', '## User interface'],
  ['## My user, Ann', '- two children\n', '## User research'],
  ['## 用户：安', '两个孩子\n', '## 用户界面'],
  ['## 关于我的用户的记录', '两个孩子\n', '## 工作协议'],
])('of the chapter %j nothing but its heading goes along', (heading, notes, next) => {
  const persona = (noted: string, learnt: string) =>
    `---\nname: Ann\n---\n\n# Backstory\n\n## Work\n\nWrites.\n\n${heading}\n\n${noted}${next}\n\nShort.\n\n# Experience\n${learnt}`;
  // The `# Later` and `## Work` in the learnt part must vanish too, since the experience runs to
  // the end of the file whatever headings stand in it.
  expect(withoutNotes(persona(notes, '\n- likes tea\n\n# Later\n\n## Work\n'))).toBe(persona('', ''));
});

test.each([
  '## User interface',
  '## User stories: how',
  '## USER INTERFACE',
  '## 用户体验',
  '## 用户界面：原则',
  '## Work experience',
  '## §4 IDENTITY',
])('the chapter %j is part of the agent', heading => {
  const persona = `---\nname: Ann\n---\n\n${heading}\n\nKnows it.\n`;
  expect(withoutNotes(persona)).toBe(persona);
});

test.each([
  ['where it has a place for them', '# Backstory\n\n## §3 USER\n\n## §4\n\n# Experience\n'],
  ['where it has none', '# Backstory\n\n## §4\n'],
])('a newer file takes over all notes %s', (_where, text) => {
  const known =
    '---\nname: Ann\n---\n## §3 USER 雇主索引\n- Bob\n### Family\n## §4\nOld\n# Experience\n- tea';
  // `### Family` has no § sign, so it stays among the notes of §3, which end only at `## §4`.
  const renewed = withNotesOf(text, known);
  expect(renewed).toMatch(/## §3 USER.*\n- Bob\n### Family\n/);
  expect(renewed).toMatch(/# Experience\n- tea\n$/);
  // `Old` belongs to the lasting part of the known file, so it must not come over with the notes.
  expect(withoutNotes(renewed)).not.toMatch(/Bob|tea|Old/);
});
