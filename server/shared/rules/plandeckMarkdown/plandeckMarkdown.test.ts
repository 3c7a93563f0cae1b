/*
 * Checks that the writer and the reader of plan-deck Markdown fit each other: a card written by
 * `toPlandeckMd` and read by `parsePlandeckMd` must come back equal, even with other line ends or
 * spread-out lists. Another case fixes the exact text of a nearly empty card, and a table of
 * handwritten texts shows which other forms the reader accepts and what it makes of them.
 */
import { expect, test } from 'vitest';
import type { Plandeck } from '../../records/plandecks.ts';
import { parsePlandeckMd, toPlandeckMd } from './index.ts';

/**
 * Its values are chosen to be hard to carry: a purpose with a blank line in it, an action whose
 * lines look like items and steps, a resource that is a plain string, and two groups of
 * conventions. The output text ends with a line break because the writer trims it and puts an
 * empty line below, and the reader takes that line as part of the text.
 */
const card: Partial<Plandeck> = {
  id: 'PD-001',
  name: '周报',
  description: 'What happened',
  agent: 'agent-001',
  category: 'Reports',
  version: 'v2.0',
  tags: ['weekly', 'team'],
  resources: [
    { name: 'Notes', type: '文件', source: 'disk', path: '/notes', purpose: 'Read\n\nthem all' },
    'A calendar',
  ],
  workflow: [
    {
      index: 1,
      name: 'Collect',
      description: 'All teams',
      action: 'Ask:\n- Ada\n\n1. then Bob',
      tool: 'ask',
      input: 'names',
      output: 'notes',
      checkpoint: 'all answered',
    },
  ],
  conventions: {
    input: [{ Language: 'any' }, { Length: 'short\n\nvery', Form: 'list' }],
    output: 'Markdown, please\n',
    errorHandling: [],
  },
  appInputs: [
    { key: 'week', label: 'Week', type: 'select', required: true, options: ['this', 'last'] },
    { key: 'note', label: 'Note', type: 'text', required: false },
  ],
};

test.each(['\n', '\r\n'])('a card comes back whole from its Markdown with the line end %j', lineEnd => {
  expect(parsePlandeckMd(toPlandeckMd(card).replaceAll('\n', lineEnd))).toEqual(card);
});

test('a card comes back whole when another program has spread out its lists', () => {
  // Only dashes at the very beginning of a line become stars below a blank line; the indented `-
  // Ada` inside the action stays as it is.
  const spread = toPlandeckMd(card)
    .replace(/\n- /g, '\n\n* ')
    .replace(/\n### .*/g, '$&\n');
  const { conventions, ...rest } = parsePlandeckMd(spread);
  const { conventions: _, ...expected } = card;
  expect(rest).toEqual(expected);
  // Blank lines part the groups, so `Length` and `Form`, once one group, come back as two; that is
  // why conventions are compared apart from the rest.
  expect(conventions.input).toEqual([{ Language: 'any' }, { Length: 'short\n\nvery' }, { Form: 'list' }]);
});

test('a card with nothing in it has the same headings', () => {
  const markdown = toPlandeckMd({ id: 'PD-002', name: 'New', workflow: [] });
  expect(markdown).toBe(`---
id: PD-002
name: New
category: general
agent: 
version: v1.0
tags: 
---

# New



## Resource Dependencies

暂无
## Execution Workflow

## Execution Conventions

### Input Conventions
-

### Output Conventions
-

### Error Handling
-
`);
  expect(parsePlandeckMd(markdown)).toMatchObject({ resources: [], workflow: [], appInputs: [] });
});

test('a step that is only described does what its description says', () => {
  const workflow = [{ index: 0, name: 'Ask', description: 'Ask Ada' }];
  const [step] = parsePlandeckMd(toPlandeckMd({ workflow })).workflow;
  // The writer puts an index of 0 down as 1 and the missing tool as `-`, so neither comes back as
  // it was.
  expect(step).toMatchObject({ index: 1, name: 'Ask', description: '', action: 'Ask Ada', tool: '-' });
});

const resource = { type: '', source: '', path: '', purpose: '' };

test.each<[string, string, Partial<Plandeck>]>([
  [
    'no front matter',
    '# Report\nOf the week\n',
    { name: 'Report', description: 'Of the week', version: 'v1.0' },
  ],
  ['an empty category', '---\ncategory:\nname: A\n---\n# B', { category: '', name: 'A' }],
  [
    'rules between its parts',
    '# A\n---\n## 步骤\n1. Go\n\n---\n## 约定',
    { workflow: [{ index: 1, name: 'Go', description: '' }] },
  ],
  ['a description of its own', '# A\nFirst\n## 任务描述\nSecond', { description: 'First\nSecond' }],
  [
    'numbered steps',
    '## 执行步骤\n1. **Ask** everybody\n   * **Tool**: mail\n   2. and wait\n2. Write\nAgent: x\nall of it',
    {
      workflow: [
        { index: 1, name: 'Ask', description: 'everybody', tool: 'mail\n2. and wait' },
        { index: 2, name: 'Write', description: 'all of it' },
      ],
    },
  ],
  [
    'a description whose lines are indented or not',
    '## 步骤\n### Step 1: Ask\nFirst\n- **Description**: second\n  third\nfourth\n  fifth\n- **Tool**: mail',
    {
      workflow: [
        {
          ...{ index: 1, name: 'Ask', description: 'First\nsecond\nthird\nfourth\nfifth' },
          ...{ action: '', tool: 'mail', input: '', output: '', checkpoint: '' },
        },
      ],
    },
  ],
  [
    'resources in other forms',
    `## 资源与步骤
| Resource Type | Name |
|:---|---|
| 文件 | Notes |

### Data

- **类型**: API
- **路径**： /data

* **Tool**
- plain`,
    {
      resources: [
        { type: '文件', name: 'Notes', source: '-', path: '-', purpose: '-' },
        { ...resource, name: 'Data', type: 'API', path: '/data' },
        { ...resource, name: 'Tool' },
      ],
    },
  ],
  [
    'the options of an input below its type',
    '## App Inputs\n- **key**: city\n- **type**: select\n  - **options**: Rome, Oslo\n- **required**: true',
    {
      appInputs: [{ key: 'city', label: 'city', type: 'select', required: true, options: ['Rome', 'Oslo'] }],
    },
  ],
  [
    'conventions in prose',
    '## Conventions\n### Output Conventions\nA table.\n### 输入约定\n-',
    { conventions: { input: [], output: 'A table.', errorHandling: [] } },
  ],
])('reads a card with %s', (_name, markdown, expected) => {
  // `toMatchObject` looks only at the properties that are named, but a list must have as many
  // items as expected.
  expect(parsePlandeckMd(markdown)).toMatchObject(expected);
});
