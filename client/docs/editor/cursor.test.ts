// @vitest-environment jsdom
import { Schema } from '@milkdown/kit/prose/model';
import { EditorState, TextSelection } from '@milkdown/kit/prose/state';
import { EditorView } from '@milkdown/kit/prose/view';
import { expect, test, vi } from 'vitest';
import { keepCursor } from './cursor.ts';

test('the cursor is not put back to where a change has left it, also when that came right behind a frame', () => {
  vi.useFakeTimers();
  const schema = new Schema({ nodes: { doc: { content: 'text*' }, text: {} } });
  const view = new EditorView(null, { state: EditorState.create({ schema, plugins: [keepCursor()] }) });
  const type = (text: string) => view.dispatch(view.state.tr.insertText(text));
  const moveTo = (place: number) => view.state.tr.setSelection(TextSelection.create(view.state.doc, place));
  type('a');
  // Runs the frame of 'a' but not the timeout that it sets, so position 1 is still remembered when
  // 'b' adds position 2.
  vi.advanceTimersToNextTimer();
  type('b');
  // Comes behind the callback for 'b' in the same frame: only position 1 is forgotten by then, so
  // this move to 2 is dropped.
  requestAnimationFrame(() => view.dispatch(moveTo(2)));
  view.dispatch(moveTo(0).scrollIntoView());
  vi.advanceTimersToNextFrame();
  expect(view.state.selection.head).toBe(0);
  vi.runAllTimers();
  // With nothing remembered any more, the same move gets through.
  view.dispatch(moveTo(2));
  expect(view.state.selection.head).toBe(2);
  view.destroy();
  vi.useRealTimers();
});
