/*
 * Checks that a change to a card touches only the lines it needs in Markdown that people have gone
 * on writing. The texts are parsed into a card, one member is replaced, and changePlandeckMd gets
 * the text with the card before and after. Its result is compared with the text line by line
 * through diff, and mostly parsed again to see that the new value arrived. One text has the layout
 * that the application writes, the other a layout by hand; further cases build their own text for
 * older cards and unusual indentation.
 */
import { expect, test } from 'vitest';
import type { Plandeck } from '../../records/plandecks.ts';
import { changePlandeckMd, parsePlandeckMd, toPlandeckMd } from './index.ts';

/** As the application has written it, and somebody gone on with it in an editor. */
const OURS = `---
id: PD-001
name: Letter
category: Sales
agent: ada
version: v1.0
tags: mail, weekly
owner: Bob
---

# Letter

The weekly letter.
<!-- Ask Ada
before you change this -->

It goes to all customers.

## Important

Never send the letter on a Sunday

## Resource Dependencies

### Prices
- **Type**: 文件
- **Source**: disk
- **Path**: /prices.csv
- **Purpose**: Look up

### Names
- **Type**: 文件
- **Source**: disk
- **Path**: /names.csv
- **Purpose**: -

## Execution Workflow

### Step 1: Write
- **Action**: Write the letter
  in two pages
- **Tool Used**: -
- **Input**: -
- **Output**: letter.md
- **Checkpoint**: -
- **Hint**: Ada likes short sentences

### Step 2: Send
- **Action**: Send it
- **Tool Used**: mail
- **Input**: letter.md
- **Output**: -
- **Checkpoint**: -

## Execution Conventions

### Input Conventions
- **Language**: English
- **Length**: short

### Output Conventions
-

### Error Handling
Ask Bob.

## 备注

- [ ] Check the stamps
`;

/** The same in other words, by hand. */
const THEIRS = `# Letter
The weekly letter.

## 执行步骤
1. **Write** the letter
   * **Tool**: editor
   <!-- Ada likes short sentences -->
2. Send it

## 资源
- a printer
- stamps

## Never on a Sunday
`;

/** The lines that are only in one of two texts, but for blank ones. */
function diff(before: string, after: string): string[] {
  // Each old line takes one equal line out of the rest, so duplicates are counted. The order isn't
  // compared: when two steps change places, only their numbered headings show up, not the fields
  // that moved with them.
  const [old, now] = [before.split('\n'), after.split('\n')];
  const rest = [...now];
  const gone = old.filter(line => {
    const at = rest.indexOf(line);
    if (at >= 0) rest.splice(at, 1);
    return at < 0;
  });
  // A blank line is nothing but its sign here, also with a carriage return behind it, and is
  // dropped. A line with a lone dash becomes "--" and stays, which the case of new conventions
  // relies on.
  const isSaid = (line: string) => line.trim().length > 1;
  return [...gone.map(line => `-${line}`), ...rest.map(line => `+${line}`)].filter(isSaid);
}

/**
 * The changes below are spread over these parsed values, so that a case differs from the text in
 * just the member it names.
 */
const [one, two] = parsePlandeckMd(OURS).workflow as [Plandeck['workflow'][0], Plandeck['workflow'][0]];
const [prices, names] = parsePlandeckMd(OURS).resources as object[] as [any, any];
const conventions = parsePlandeckMd(OURS).conventions;
/**
 * It has no tool, input, output or checkpoint, so the expected lines show a dash for each of them.
 */
const three = { index: 3, name: 'File', description: '', action: 'File it' };

// The last column is the whole difference, not a part of it: any further line that was touched
// fails the case.
test.each<[string, Partial<Plandeck>, string[]]>([
  ['the name', { name: 'Note' }, ['-name: Letter', '-# Letter', '+name: Note', '+# Note']],
  ['a tag', { tags: ['mail'] }, ['-tags: mail, weekly', '+tags: mail']],
  ['the category', { category: 'Office' }, ['-category: Sales', '+category: Office']],
  [
    'a part of the description',
    { description: 'The weekly letter.\nIt goes to friends.' },
    ['-It goes to all customers.', '+It goes to friends.'],
  ],
  [
    'the whole description',
    { description: 'A letter' },
    ['-The weekly letter.', '-It goes to all customers.', '+A letter'],
  ],
  [
    'the action of a step',
    { workflow: [{ ...one, action: 'Write it' }, two] },
    ['-- **Action**: Write the letter', '-  in two pages', '+- **Action**: Write it'],
  ],
  [
    'the name of a step',
    { workflow: [one, { ...two, name: 'Post' }] },
    ['-### Step 2: Send', '+### Step 2: Post'],
  ],
  [
    'a new step',
    { workflow: [one, two, three] },
    [
      '+### Step 3: File',
      '+- **Action**: File it',
      ...['Tool Used', 'Input', 'Output', 'Checkpoint'].map(f => `+- **${f}**: -`),
    ],
  ],
  [
    'the order of the steps',
    {
      workflow: [
        { ...two, index: 1 },
        { ...one, index: 2 },
      ],
    },
    ['-### Step 1: Write', '-### Step 2: Send', '+### Step 1: Send', '+### Step 2: Write'],
  ],
  [
    'a path',
    { resources: [prices, { ...names, path: '/n.csv' }] },
    ['-- **Path**: /names.csv', '+- **Path**: /n.csv'],
  ],
  [
    'a resource that goes',
    { resources: [prices] },
    [
      '-### Names',
      '-- **Type**: 文件',
      '-- **Source**: disk',
      '-- **Path**: /names.csv',
      '-- **Purpose**: -',
    ],
  ],
  [
    'one convention',
    { conventions: { ...conventions, input: [{ Language: 'English', Length: 'long' }] } },
    ['-- **Length**: short', '+- **Length**: long'],
  ],
  [
    'new conventions',
    { conventions: { ...conventions, output: [{ Form: 'Markdown' }] } },
    ['--', '+- **Form**: Markdown'],
  ],
  [
    'an input of a mini app',
    { appInputs: [{ key: 'week', label: 'Week', type: 'text', required: true }] },
    [
      '+## App Inputs',
      '+- **key**: week',
      '+- **label**: Week',
      '+- **type**: text',
      '+- **required**: true',
    ],
  ],
])('changes nothing but %s', (_, changes, expected) => {
  // Both line ends are tried, as an edit has to write the one that the text already uses.
  for (const lineEnd of ['\n', '\r\n']) {
    const markdown = OURS.replaceAll('\n', lineEnd);
    const before = parsePlandeckMd(markdown);
    const after = { ...before, ...changes };
    const changed = changePlandeckMd(markdown, before, after);
    // The text is split at the line feed only, so with "\r\n" each line keeps its "\r", and slice
    // adds the same to the expected ones. With "\n" it adds nothing.
    expect(diff(markdown, changed)).toEqual(expected.map(line => line + lineEnd.slice(0, -1)));
    // The wanted card is written and read once as well, since reading may fill in members that the
    // change left out, such as the tool of the new step.
    const wanted = parsePlandeckMd(toPlandeckMd(after));
    for (const member of Object.keys(changes) as (keyof Plandeck)[]) {
      // The description is checked by the difference alone.
      if (member !== 'description') expect(parsePlandeckMd(changed)[member]).toEqual(wanted[member]);
    }
  }
});

// This text has no front matter, so a tag has to bring its own block with both borders, while the
// name is changed in the title only. The new resource goes between two plain items and takes on
// their form.
test.each<[string, Partial<Plandeck>, string[]]>([
  ['a tag', { tags: ['mail'] }, ['+---', '+tags: mail', '+---']],
  ['the name', { name: 'Note' }, ['-# Letter', '+# Note']],
  ['a resource', { resources: ['a printer', 'ink', 'stamps'] }, ['+- ink']],
])('changes nothing but %s in a text that is laid out otherwise', (_, changes, expected) => {
  // The card before comes from the text itself, so only the member in the changes differs.
  const before = parsePlandeckMd(THEIRS);
  expect(diff(THEIRS, changePlandeckMd(THEIRS, before, { ...before, ...changes }))).toEqual(expected);
});

// The new description has a line like a title and one like a border of front matter. The heading
// that belongs to no field must still be there, on a line of its own, after the card was written
// from its fields.
test('writes a card anew, but for what no field holds, when a change would not come out right', () => {
  const before = parsePlandeckMd(THEIRS);
  const after = { ...before, description: '# Not a title\n---\nreally' };
  expect(changePlandeckMd(THEIRS, before, after)).toContain('\n## Never on a Sunday\n');
});

/**
 * Every action has a line like a heading and an indented one like a numbered step, so a reader
 * that takes them for structure would cut the action short.
 */
const stepsOf = (...names: string[]) =>
  names.map((name, at) => ({ index: at + 1, name, description: '', action: `${name}:\n## Rules\n  1. one` }));

// The text is written properly first, then the escaped description in it is replaced with the bare
// one, which gives the form to be mended.
test('a description with headings that an earlier version has written as they are becomes whole with the next change', () => {
  const before = {
    name: 'Letter',
    description: 'First\n## My workflow\n1. Look\n---',
    workflow: stepsOf('Ask'),
  };
  // These are the two lines that get a backslash when written; if told didn't match the written
  // text, the replacement below would do nothing.
  const told = before.description.replace('## ', '\\## ').replace('---', '\\---');
  const written = toPlandeckMd(before);
  const changed = changePlandeckMd(written.replace(told, before.description), before, {
    ...before,
    tags: ['a'],
  });
  // Apart from the tag, the result equals the properly written text, so the backslashes have come
  // back although the description itself was not changed.
  expect(changed).toBe(written.replace('tags: ', 'tags: a'));
  expect(parsePlandeckMd(changed)).toMatchObject(before);
});

// The card knows one step, and only the first line of its action, while the text has three steps
// with whole actions. Neither before nor after mentions the other two, which must not be taken for
// deleted.
test('steps that an earlier version has not read stay behind those that are changed', () => {
  const written = toPlandeckMd({ name: 'Letter', workflow: stepsOf('Ask', 'Write', 'Send') });
  const [ask] = stepsOf('Ask');
  const before = { name: 'Letter', workflow: [{ ...ask!, action: 'Ask:' }] };
  const changed = changePlandeckMd(written, before, {
    ...before,
    workflow: [{ ...ask!, action: 'Ask Bob' }],
  });
  // The old action goes with its continuation lines, and no line of the second or third step
  // appears.
  expect(diff(written, changed)).toEqual([
    ...['-- **Action**: Ask:', '-  ## Rules', '-    1. one'],
    '+- **Action**: Ask Bob',
  ]);
});

// Spaces before the dash and after it both move the column at which a value goes on. With three
// spaces before the dash, that is five spaces; with two more after the dash and none before it,
// four.
test('a value goes on below its field, however far that is indented', () => {
  for (const [indent, gap] of [
    ['', ''],
    ['   ', ''],
    ['\t', ''],
    ['', '  '],
  ] as const) {
    const field = `${indent}- ${gap}`;
    const markdown = `## Workflow\n1. **Ask**\n${field}**Action**: Go\n${field}**Tool**: mail\n${indent}${gap}  or\n`;
    const before = parsePlandeckMd(markdown);
    // The indented line below the tool belongs to its value, and loses the indentation when read.
    expect(before.workflow[0]).toMatchObject({ action: 'Go', tool: 'mail\nor' });
    // The second line has two spaces of its own that must be kept, and the third looks just like
    // the field that follows.
    const workflow = [{ ...before.workflow[0]!, action: 'Go:\n  # all\n- **Tool**: none' }];
    const changed = changePlandeckMd(markdown, before, { ...before, workflow });
    // The value's own two spaces come on top of those of the field, and the third line is set
    // deeper than a real field, which keeps it part of the action.
    expect(changed).toBe(
      markdown.replace('Go', `Go:\n${indent}${gap}    # all\n${indent}${gap}  - **Tool**: none`),
    );
    // Read again, the action is whole and the real tool still has both its lines.
    expect(parsePlandeckMd(changed).workflow).toEqual(workflow);
  }
});
