// @vitest-environment jsdom
import { mount } from '@vue/test-utils';
import { expect, test } from 'vitest';
import { nextTick, ref } from 'vue';
import { type Loaded, loadsOfScreen } from './loaded.ts';

const { loaded, loadWhileShown } = loadsOfScreen();
const settled = () => new Promise(resolve => setTimeout(resolve));

test('an answer about an earlier subject is dropped, and a failure leaves what is shown', async () => {
  const subject = ref<string | null>('slow');
  const answers = new Map<string, (text: string) => void>();
  let failure: Error | undefined;
  let texts!: Loaded<string>;
  const map = mount({
    setup() {
      loadWhileShown();
      texts = loaded(
        () => subject.value,
        id => (failure ? Promise.reject(failure) : new Promise<string>(answer => answers.set(id, answer))),
      );
      return () => null;
    },
  });
  // The load asked for in setup is only noted, as the screen isn't mounted yet. The watcher of
  // `isShown` makes up for it within this tick, so `slow` is asked before the subject changes.
  await nextTick();
  subject.value = 'quick';
  answers.get('slow')?.('old');
  await settled();
  // `quick` is read only after the answer for `slow` has come and been dropped, so it has no entry
  // in `answers` before the wait above.
  answers.get('quick')?.('new');
  await settled();
  expect(texts.content.value).toBe('new');

  failure = new Error('gone');
  await texts.load();
  expect([texts.content.value, texts.failure.value]).toEqual(['new', 'gone']);
  subject.value = null;
  expect([texts.content.value, texts.failure.value]).toEqual([null, '']);

  map.unmount();
  // With `failure` still set, a read would reject without leaving an entry in `answers`, and the
  // last check would prove nothing.
  failure = undefined;
  subject.value = 'hidden';
  await settled();
  expect(answers.has('hidden')).toBe(false);
});
