/*
 * Tests how templates follow the state, and apart from that the helpers for file paths and sizes.
 * The template test works on the shared store and `instances`, so its steps build on one another.
 */
import { expect, test } from 'vitest';
import { sizeLabel } from '../../shared/rules/files/fileSize.ts';
import { parentOf, pathIn } from './blocks/filePaths.ts';
import { hasTemplate, type Instance, instances, resolveDeep, setState } from './state.ts';

test('templates read what components have written, and follow it', () => {
  const seen: unknown[] = [];
  const rawProps = {
    content: '{{form.values.title}}: {{ form.count }}{{form.none.deeper}}{{other.x}} {{a}}',
    list: [1],
  };
  const update: Instance['update'] = props => void seen.push(props.content);
  // Entered by hand, as `mountNode` does for drawn components. `still` has no templates, so its
  // update would show as an extra entry in `seen`.
  instances.set('text', { id: 'text', rawProps, hasTemplates: hasTemplate(rawProps), update });
  instances.set('still', { id: 'still', rawProps: {}, hasTemplates: hasTemplate({}), update });
  // Nothing is written yet, so templates become empty; `{{a}}` has no dot and is none.
  expect(resolveDeep(rawProps)).toEqual({ content: ':  {{a}}', list: [1] });
  // As a plain replacement string `$&` would insert the match itself.
  setState('form', { values: { title: '$& Tea' } });
  // The patch is merged, so the title stays, and 0 is shown and not taken for empty.
  setState('form', { count: 0 });
  expect(seen).toEqual(['$& Tea:  {{a}}', '$& Tea: 0 {{a}}']);
  expect(rawProps.content).toContain('{{form.values.title}}');
});

test('the list of files knows its way and its sizes', () => {
  expect([pathIn('.', 'a'), pathIn('b/', 'a'), pathIn('b/c', 'a')]).toEqual(['a', 'b/a', 'b/c/a']);
  expect(['a/b', 'a', '.', '/home'].map(parentOf)).toEqual(['a', '.', '.', '.']);
  expect([0, 1023, 1024, 1536, 1024 ** 2, 2 * 1024 ** 4].map(sizeLabel)).toEqual([
    '0 B',
    '1023 B',
    '1.0 KB',
    '1.5 KB',
    '1.0 MB',
    '2048.0 GB',
  ]);
});
