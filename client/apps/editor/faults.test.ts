// @vitest-environment jsdom
import { expect, test } from 'vitest';
import { newDraft } from './draft.ts';
import { faultOf } from './faults.ts';
import type { Container } from './useContainer.ts';

test.each([
  [['topic', 'tone'], false],
  [['topic', ' topic'], true],
  [['topic', ' '], true],
])('a form app with the fields %j is refused: %s', (keys, isRefused) => {
  const inputs = keys.map(key => ({ key, label: '', type: 'text' as const, required: false }));
  const draft = Object.assign(newDraft(''), { title: 'Desk', kind: 'none', inputs });
  // One workflow is enough to get past the check for workflows, which would otherwise refuse every
  // form; the key check then trims, so ' topic' equals 'topic' and ' ' counts as no key.
  const container = { draft, workflows: [{}], jsonText: null } as unknown as Container;
  expect(faultOf(container) !== null).toBe(isRefused);
});
