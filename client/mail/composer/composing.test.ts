// @vitest-environment jsdom
import { createPinia, setActivePinia } from 'pinia';
import { expect, test, vi } from 'vitest';
import type { MailDraft, MailMessage } from '../../../server/shared/records/mail.ts';
import { api } from '../../shared/api/index.ts';
import { useComposing } from './composing.ts';
import { newDraft } from './draft.ts';

test('an answer that was prepared too late never takes the place of what the user writes since', async () => {
  setActivePinia(createPinia());
  vi.spyOn(api, 'getMailDrafts').mockResolvedValue({ drafts: [] });
  const remove = vi.spyOn(api, 'deleteMailDraft').mockResolvedValue({} as never);
  const prepared = Promise.withResolvers<{ draft: MailDraft }>();
  vi.spyOn(api, 'saveMailDraft').mockReturnValue(prepared.promise as never);
  const composing = useComposing();
  const late = composing.answer('reply', {
    accountId: 'a',
    id: 'm',
    from: [],
    to: [],
  } as never as MailMessage);
  // `open` calls `begin` again, so `isNewest` turns false for the `answer` that is still waiting
  // for its prepared draft.
  const letter = newDraft('a');
  composing.open(letter);
  prepared.resolve({ draft: { ...letter, id: 'draft-1' } as never });
  // `answer` waits for `forget`, so the deletion has been asked for by the time `late` settles.
  await late;
  // `draft` is a `shallowRef` and gives back the very object that `open` got; a deep `ref` would
  // give a proxy, and `toBe` would fail.
  expect(composing.draft).toBe(letter);
  expect(remove).toHaveBeenCalledWith('draft-1');
});
