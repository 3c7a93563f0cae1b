// @vitest-environment jsdom
import { expect, test } from 'vitest';
import type { PageBlock, PageDocument } from '../../../server/shared/records/apps.ts';
import {
  columnOf,
  faultOfPage,
  moveBlock,
  newBlock,
  newField,
  newPage,
  renameWorkflows,
  targetOf,
} from './page.ts';

/**
 * The id defaults to the type, so two blocks of one type clash unless an id is given.
 */
const block = (type: string, props: object = {}, id = type): PageBlock => ({ type, id, props: { ...props } });
const pageOf = (...children: unknown[]) =>
  ({ ...newPage(), layout: { type: 'rows', children } }) as PageDocument;
const options = { fieldLabel: 'Topic', hasWorkflow: true };

// Gaps are counted before the block is taken out: b at 1 goes to gap 3, which is place 2 once it
// is gone. Gaps 1 and 2 touch b itself, so nothing moves; places outside the list or with
// fractions are refused.
test.each([
  [1, 3, 'acb'],
  [1, 0, 'bac'],
  [0, 2, 'bac'],
  [1, 1, 'abc'],
  [1, 2, 'abc'],
  [1, 4, 'abc'],
  [3, 0, 'abc'],
  [0.5, 2, 'abc'],
])('the block at %d moved to the gap %d gives %s', (from, to, order) => {
  const blocks = [...'abc'].map(id => block('Form', {}, id));
  expect(moveBlock(blocks, from, to)).toBe(order !== 'abc');
  expect(blocks.map(({ id }) => id).join('')).toBe(order);
});

test('only a plain column of known blocks can be changed on the canvas', () => {
  expect(columnOf(newPage())).toEqual([]);
  expect(columnOf(pageOf(block('Form')))).toHaveLength(1);
  expect(columnOf(pageOf(block('custom:X')))).toBeNull();
  expect(columnOf(pageOf({ type: 'cols', children: [block('Form')] }))).toBeNull();
  // The outer layout has to be rows, even when it is empty.
  expect(columnOf({ version: 1, layout: { type: 'cols', children: [] } })).toBeNull();
});

// Nodes are visited in order and the first fault wins; in the second case the Form passes before
// the empty cols is reached, and in the last null is skipped.
test.each([
  [pageOf(), 'issueEmptyLayout'],
  [pageOf(block('Form'), { type: 'cols', children: [] }), 'issueEmptyLayout'],
  [pageOf(block('FileList'), block('FileList')), 'issueNoId'],
  [pageOf(block('ChatPanel', { agent: ' ' })), 'issueNoAgent'],
  [pageOf(block('Form', { fields: [{ key: 'a' }, { key: 'a' }] })), 'issueFieldKey'],
  [pageOf(null, block('Form', { fields: [{ key: 'a' }] }), block('ChatPanel', { agent: 'x' })), undefined],
])('the faults of a page are found before it is saved: %#', (page, text) => {
  expect(faultOfPage(page)?.text).toBe(text);
});

test('a new form runs the first workflow with its fields', () => {
  const form = newBlock(newPage(), 'Form', options);
  expect(form.on?.onSubmit).toEqual({
    action: 'runWorkflow',
    target: '',
    inputs: { topic: `{{${form.id}.values.topic}}` },
  });
  expect(targetOf(newBlock(newPage(), 'Form', { ...options, hasWorkflow: false }))).toBeUndefined();
  // Two fields make field3 the first guess; it is taken, so the count goes on to field4.
  expect(newField([{ key: 'topic' }, { key: 'field3' }]).key).toBe('field4');
});

test('forms and boards keep their workflow when it gets another name', () => {
  const form = newBlock(newPage(), 'Form', options);
  const page = pageOf(form, block('WorkflowBoard', { workflow: 'wf-3' }));
  // Each block is looked up once by its old name, so the board that becomes empty isn't renamed
  // again to wf-2.
  renameWorkflows(
    page,
    new Map([
      ['', 'wf-2'],
      ['wf-3', ''],
    ]),
  );
  expect(targetOf(form)).toBe('wf-2');
  expect(columnOf(page)![1]!.props).toEqual({ workflow: '' });
});
