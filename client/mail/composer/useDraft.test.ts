// @vitest-environment jsdom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { effectScope } from 'vue';
import type { MailDraft, MailDraftInput, MailOutboxItem } from '../../../server/shared/records/mail.ts';
import { api, RequestError } from '../../shared/api/index.ts';
import { sseBus } from '../../shared/live/liveEvents.ts';
import { mailStatus } from '../status.ts';
import { type ComposedDraft, newDraft } from './draft.ts';
import { firstContent } from './firstContent.ts';
import { letterText } from './letter.ts';
import { useDraft } from './useDraft.ts';

const saved = vi.spyOn(api, 'saveMailDraft');
const sent = vi.spyOn(api, 'sendMailDraft');
const listed = vi.spyOn(api, 'getMailDrafts');
/**
 * Failed saves are recorded too, so `at(-1)` is the latest attempt, whether or not it went
 * through.
 */
const inputs = () => saved.mock.calls.map(([input]) => input);
const scopes: ReturnType<typeof effectScope>[] = [];

/**
 * No component is mounted here, so an effect scope takes its place: whatever effects `useDraft`
 * registers belong to it, and `afterEach` ends them by stopping it.
 */
function write(initial: Partial<ComposedDraft> = {}) {
  const scope = effectScope();
  scopes.push(scope);
  return scope.run(() => useDraft({ ...newDraft('a'), ...initial }, () => {}))!;
}
/**
 * The input is spread last and wins over the defaults, even where a field is there but undefined.
 */
const stored = (input: MailDraftInput) => ({
  draft: { id: 'draft-1', updatedAt: '2026-01-01', ...input } as MailDraft,
});
const gone = () => new RequestError('gone', { status: 404 });

beforeEach(() => {
  vi.useFakeTimers();
  // Also drops answers queued with `mockRejectedValueOnce` that a test never used up; they would
  // otherwise hit the next test.
  saved.mockReset();
  sent.mockReset();
  // The id is filled in here because `storeAnew` sends `id: undefined`, which would overwrite the
  // default in `stored`.
  saved.mockImplementation(async input => stored({ ...input, id: input.id ?? 'draft-1' }));
  listed.mockResolvedValue({ drafts: [] });
  sent.mockResolvedValue({ outbox: { status: 'sent' } as MailOutboxItem });
});
afterEach(() => {
  // `splice(0)` empties the list while handing it over, so no scope is stopped again after the
  // next test.
  for (const scope of scopes.splice(0)) scope.stop();
  vi.useRealTimers();
});

test('a pause in typing saves once, and nothing that has no content', async () => {
  const { edit, isDirty } = write();
  // `hasContent` doesn't count the account, so this edit alone gives nothing to save, however long
  // the pause.
  edit({ accountId: 'b' });
  await vi.advanceTimersByTimeAsync(2000);
  expect(saved).not.toHaveBeenCalled();
  for (const subject of ['H', 'He', 'Hey']) {
    edit({ subject });
    // Shorter than the pause that triggers a save, so each edit starts the wait again. After the
    // last one 1000 ms pass here and 400 ms below, and the single save comes within those 1400 ms.
    await vi.advanceTimersByTimeAsync(1000);
  }
  expect(saved).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(400);
  expect(inputs()).toMatchObject([{ key: expect.any(String), accountId: 'b', subject: 'Hey' }]);
  expect(isDirty.value).toBe(false);
});

test('what is typed during a save is saved next, under the id that the first one gave', async () => {
  const { edit, save, draft, isDirty } = write();
  edit({ subject: 'one' });
  // Not awaited, so that the next edit falls between the request and its answer.
  const first = save();
  edit({ subject: 'two', accountId: 'b' });
  await first;
  // The draft belongs to its first account now, and the user sees from where it will be sent.
  expect([draft.value.subject, draft.value.accountId, isDirty.value]).toEqual(['two', 'a', true]);
  await vi.advanceTimersByTimeAsync(1400);
  expect(inputs().at(-1)).toMatchObject({ id: 'draft-1', subject: 'two' });
});

test('a draft that was not saved says why, and is tried again by itself until it is', async () => {
  const { edit, isDirty, error } = write();
  // Only the first attempt fails; the retry meets the default answer from `beforeEach`, without
  // another edit.
  saved.mockRejectedValueOnce(new Error('offline'));
  edit({ subject: 'Hey' });
  await vi.advanceTimersByTimeAsync(1400);
  expect(error.value).toBe('offline');
  await vi.advanceTimersByTimeAsync(12_000);
  expect([error.value, isDirty.value]).toEqual(['', false]);
});

test('a wrong address stays in its field, keeps nothing else from being saved, and is never sent to', async () => {
  const { edit, save, send, draft, error } = write();
  edit({ to: [{ address: 'a@x.example' }, { address: 'nobody' }], subject: 'Hi' });
  await save();
  // `inputOf` leaves out `nobody`, while the draft itself keeps both recipients. `send` then
  // refuses the whole mail, although one of the addresses is good.
  expect(inputs()[0]).toMatchObject({ to: [{ address: 'a@x.example' }], subject: 'Hi' });
  expect(draft.value.to).toHaveLength(2);
  expect(await send()).toBe(false);
  expect(error.value).toMatch(/nobody/);
  expect(sent).not.toHaveBeenCalled();
});

test('while a mail is on its way, nobody edits or saves it', async () => {
  const { edit, send, draft } = write({ id: 'draft-1', to: [{ address: 'a@x.example' }] });
  const answer = Promise.withResolvers<{ outbox: MailOutboxItem }>();
  sent.mockReturnValueOnce(answer.promise);
  edit({ subject: 'final' });
  const sending = send();
  // Passes no time but lets pending promises run, so the save of `final` is over and the sending
  // has begun before the next edit.
  await vi.advanceTimersByTimeAsync(0);
  edit({ subject: 'late' });
  await vi.advanceTimersByTimeAsync(5000);
  // The late edit changed nothing, and the one save is that of `final`, made by `send` itself.
  expect([draft.value.subject, saved.mock.calls.length]).toEqual(['final', 1]);
  answer.resolve({ outbox: { status: 'sent' } as MailOutboxItem });
  expect(await sending).toBe(true);
});

test.each([
  ['changed', true],
  ['unchanged', false],
])(
  'a draft that an agent has sent or deleted is kept as a new one when it is %s, and not sent',
  async (_how, isChanged) => {
    // The draft names its mail by `messageId`, but a save needs the local `id`: `findAnswered`
    // finds this message by `<m@x>`, and `storeAnew` sends `local-1`.
    const message = { id: 'local-1', messageId: '<m@x>' };
    vi.spyOn(api, 'getMailThread').mockResolvedValue({ thread: { messages: [message] } as never });
    const { edit, send, draft, error } = write({
      ...{ id: 'old', mode: 'reply', messageId: '<m@x>', threadId: 't', text: 'kept' },
      to: [{ address: 'a@x.example' }],
    });
    // A changed draft is saved before it is sent, so the 404 already meets the save and nothing is
    // sent. An unchanged one skips that save and meets the 404 when sending.
    if (isChanged) saved.mockRejectedValueOnce(gone());
    sent.mockRejectedValueOnce(gone());
    if (isChanged) edit({ subject: 'more' });
    expect(await send()).toBe(false);
    expect(sent).toHaveBeenCalledTimes(isChanged ? 0 : 1);
    expect(inputs().at(-1)).toMatchObject({
      id: undefined,
      mode: 'reply',
      messageId: 'local-1',
      text: 'kept',
    });
    expect(draft.value.id).toBe('draft-1');
    expect(error.value).not.toBe('');
  },
);

/** What an agent has made of the draft while the user writes in it. */
function changedMeanwhile(fields: Partial<MailDraft>): void {
  const theirs = { ...newDraft('a'), id: 'draft-1', updatedAt: 'later', ...fields } as MailDraft;
  listed.mockResolvedValue({ drafts: [theirs] });
  // Refuses one save only: the merged draft that follows must go through.
  saved.mockRejectedValueOnce(new RequestError('changed', { status: 409, data: { code: 'DRAFT_CHANGED' } }));
}

// The paragraphs are merged one by one: the user changed the first, the agent changed the second
// and added a third, so nothing is contested. Bob stays a single recipient because `mergeLists`
// compares addresses and not names.
test('what an agent writes meanwhile is kept together with what the user has typed', async () => {
  const { edit, send, begun, draft, error } = write({
    ...{ id: 'draft-1', updatedAt: 'before', text: 'Dear Bob\n\nTwelve metres' },
    to: [{ address: 'bob@x.example' }],
  });
  edit({ html: '<p>Dear Bobby</p><p>Twelve metres</p>', text: 'Dear Bobby\n\nTwelve metres' });
  changedMeanwhile({
    ...{ subject: 'Order', text: 'Dear Bob\n\nTwenty metres\n\nAnn' },
    to: [{ name: '', address: 'bob@x.example' }],
    cc: [{ name: 'Cy', address: 'cy@x.example' }],
  });
  // The merged draft is saved but not sent, as it now holds words that the user hasn't seen.
  expect(await send()).toBe(false);
  expect([sent.mock.calls.length, error.value]).toEqual([0, 'mail.draftChanged']);
  // The refused save named the version it started from; the second one names the agent's version,
  // which the merge has taken in.
  expect(inputs().map(({ replaces }) => replaces)).toEqual(['before', 'later']);
  expect(draft.value).toMatchObject({
    subject: 'Order',
    text: 'Dear Bobby\n\nTwenty metres\n\nAnn',
    to: [{ address: 'bob@x.example' }],
    cc: [{ address: 'cy@x.example' }],
  });
  // Spaces are taken out because the merge leaves empty lines between the paragraphs of the HTML.
  expect(begun.value.html.replace(/\s/g, '')).toBe('<p>DearBobby</p><p>Twentymetres</p><p>Ann</p>');
});

// `paragraphs` puts each list item in a line of its own, so changes to different items don't
// collide. From red and blue, the user's `dark red` and `mine` and the agent's `light blue` and
// `theirs` all survive.
test('both may write in one list', async () => {
  const list = (...items: string[]) => `<ul>${items.map(item => `<li><p>${item}</p></li>`).join('')}</ul>`;
  const { edit, save, draft } = write({ id: 'draft-1', updatedAt: 'before', html: list('red', 'blue') });
  edit({ html: list('dark red', 'mine', 'blue') });
  changedMeanwhile({ html: list('red', 'light blue', 'theirs') });
  await save();
  expect(draft.value.text).toBe('- dark red\n- mine\n- light blue\n- theirs');
  expect(mailStatus.value?.text).toBe('mail.draftChanged');
});

// Three different subjects, `A`, `Mine` and `Theirs`, make the draft contested. The text is not:
// the user left it alone, so the agent's is taken whole.
test('of what both have changed, the user’s words stay, and they hear of it', async () => {
  const { edit, save, draft } = write({ id: 'draft-1', updatedAt: 'before', subject: 'A' });
  edit({ subject: 'Mine' });
  changedMeanwhile({ subject: 'Theirs', text: 'Hello' });
  await save();
  expect(draft.value).toMatchObject({ subject: 'Mine', text: 'Hello' });
  expect(mailStatus.value?.text).toBe('mail.draftContested');
});

test('a save that arrived although its answer did not is nobody else’s change', async () => {
  const { edit, save, begun, draft } = write({ id: 'draft-1', updatedAt: 'before' });
  // An error without a status leaves open whether the backend has stored the draft.
  saved.mockRejectedValueOnce(new RequestError('line broken', {}));
  edit({ html: '<p>one</p>', text: 'one' });
  await save().catch(() => {});
  const shown = begun.value;
  edit({ html: '<p>one two</p>', text: 'one two' });
  // The stored version equals what was sent in the failed save, so it counts as the user's own.
  // Nothing is merged, and `begun` stays the same object, but the next save must still replace
  // `later`.
  changedMeanwhile({ html: '<p>one</p>', text: 'one' });
  await save();
  expect([begun.value, draft.value.text, inputs().at(-1)!.replaces]).toEqual([shown, 'one two', 'later']);
});

test('a first save that arrived although its answer did not leaves no second draft', async () => {
  const { edit, save } = write();
  saved.mockRejectedValueOnce(new RequestError('line broken', {}));
  edit({ html: '<p>one</p>', text: 'one' });
  await save().catch(() => {});
  const { key, ...arrived } = inputs()[0]!;
  // The draft has no id yet, so its `key` is what links it to the stored one: the id is `draft-`
  // followed by that key. The next save goes on under this id.
  listed.mockResolvedValue({ drafts: [stored({ ...arrived, id: `draft-${key}` }).draft] });
  edit({ html: '<p>one two</p>', text: 'one two' });
  await save();
  expect(inputs().at(-1)).toMatchObject({ id: `draft-${key}`, text: 'one two' });
});

test('a letter that says the same as another one never takes its place', async () => {
  const { edit, save } = write();
  saved.mockRejectedValueOnce(new RequestError('no backend', {}));
  edit({ to: [{ address: 'bob@x.example' }], subject: 'Reminder', text: 'Please pay' });
  await save().catch(() => {});
  // Subject and text are the same, but the id isn't made from the key of this letter. Taking it
  // over would overwrite the mail to Ann.
  const toAnn = { ...inputs()[0]!, to: [{ address: 'ann@x.example' }], id: 'draft-ann' };
  listed.mockResolvedValue({ drafts: [stored(toAnn).draft] });
  await save();
  expect(inputs().at(-1)!.id).toBeUndefined();
});

test('a first save that arrives behind the second one is no second draft either', async () => {
  const { edit, save } = write();
  saved.mockRejectedValueOnce(new RequestError('line broken', {}));
  edit({ subject: 'one' });
  await save().catch(() => {});
  // The first draft turns up in the list only while the second save is under way, so a look at the
  // list before that save finds nothing. The refusal has to lead to another look, and then to a
  // save under the id found.
  saved.mockImplementationOnce(async ({ key, ...first }) => {
    listed.mockResolvedValue({ drafts: [stored({ ...first, subject: 'one', id: `draft-${key}` }).draft] });
    throw new RequestError('changed', { status: 409, data: { code: 'DRAFT_CHANGED' } });
  });
  edit({ subject: 'one two' });
  await save();
  expect(inputs().at(-1)).toMatchObject({ id: `draft-${inputs()[0]!.key}`, subject: 'one two' });
});

test('a draft that the user deletes is not made anew by a save that was waiting', async () => {
  const { edit, save, remove } = write({ id: 'draft-1' });
  const removed = Promise.withResolvers<void>();
  vi.spyOn(api, 'deleteMailDraft').mockReturnValueOnce(removed.promise as never);
  edit({ subject: 'late' });
  // The order counts: the deletion has begun and is still unanswered when the save is asked for.
  const ends = [remove(), save()];
  removed.resolve();
  await Promise.all(ends);
  expect(saved).not.toHaveBeenCalled();
});

// The draft is gone from the list in both cases, and the outbox tells them apart: an item with its
// `draftId` means sent, and items of other drafts only mean deleted.
test.each([
  ['sent', [{ draftId: 'draft-1', status: 'sent' }]],
  ['deleted', [{ draftId: 'other', status: 'sent' }]],
])('a draft that another window has %s is not called saved', async (fate, outbox) => {
  vi.spyOn(api, 'getMailOutbox').mockResolvedValue({ outbox: outbox as MailOutboxItem[] });
  // Set before `write`, so that it catches the handlers `useDraft` registers and the test can call
  // them as if an event had come.
  const follow = vi.spyOn(sseBus, 'follow');
  const letter = write({ id: 'draft-1', updatedAt: 'before' });
  follow.mock.lastCall![0].mail_outbox_updated!({} as never);
  await vi.advanceTimersByTimeAsync(1000);
  expect(letter.fate.value).toBe(fate);
  letter.edit({ subject: 'more' });
  expect(letter.fate.value).toBeNull();
});

test.each(['left', 'was refused', 'is closed first'])(
  'what is written in a mail that is on its way is kept: it %s',
  async end => {
    vi.spyOn(api, 'getMailThread').mockResolvedValue({ thread: { messages: [] } as never });
    const follow = vi.spyOn(sseBus, 'follow');
    const [sentFile, newFile] = ['old', 'new'].map(uploadId => ({
      ...{ uploadId, filename: `${uploadId}.txt`, mimeType: 'text/plain', size: 1 },
    }));
    const { edit, draft, standing, isDirty, error, saveApart } = write({
      ...{ id: 'draft-9', updatedAt: 'before', text: '400' },
      attachments: [sentFile!],
    });
    const data = { code: 'DRAFT_ON_ITS_WAY', outboxStatus: 'sending' };
    saved.mockRejectedValueOnce(new RequestError('on its way', { status: 409, data }));
    edit({ text: '500', attachments: [sentFile!, newFile!] });
    // Long enough for the retry that follows an ordinary failure, but here none comes: the backend
    // would refuse it as long as the mail is on its way.
    await vi.advanceTimersByTimeAsync(20_000);
    expect([saved.mock.calls.length, isDirty.value, error.value]).toEqual([1, true, 'on its way']);
    expect(standing.value.outboxStatus).toBe('sending');
    if (end === 'is closed first') {
      // Closing may ask twice; both calls together must lead to one new draft.
      await Promise.all([saveApart(), saveApart()]);
      expect(inputs().slice(1)).toMatchObject([{ id: undefined, text: '500' }]);
      return;
    }
    const kept = {
      ...newDraft('a'),
      id: 'draft-9',
      updatedAt: 'before',
      outboxStatus: 'failed',
    } as MailDraft;
    // An empty list means that the mail has left and taken its draft along. With `failed`, the
    // draft is still there and can be saved under its old id again.
    listed.mockResolvedValue({ drafts: end === 'left' ? [] : [kept] });
    if (end === 'left') {
      // The rejections are used up in this order: the save under the old id, then the first try of
      // `storeAnew`. Its second try leaves out `old`, which the draft carried when it was last
      // saved, and keeps `new`.
      saved.mockRejectedValueOnce(gone());
      saved.mockRejectedValueOnce(new RequestError('the file is gone', { status: 400 }));
    }
    follow.mock.lastCall![0].mail_outbox_updated!({} as never);
    await vi.advanceTimersByTimeAsync(5000);
    const { id, text, attachments } = inputs().at(-1)!;
    expect([id, text]).toEqual([end === 'left' ? undefined : 'draft-9', '500']);
    expect(attachments).toEqual(end === 'left' ? [newFile] : [sentFile, newFile]);
    expect([draft.value.text, isDirty.value]).toEqual(['500', false]);
    expect(error.value).toBe(end === 'left' ? 'mail.draftGone mail.draftLostFiles' : '');
  },
);

// The request itself succeeds, so the status in the answer must decide, and its `error` is what
// the user reads.
test('an uncertain send is no success and shows what the server knows', async () => {
  const { send, error } = write({ id: 'draft-1', to: [{ address: 'a@x.example' }] });
  sent.mockResolvedValueOnce({ outbox: { status: 'uncertain', error: 'no answer' } as MailOutboxItem });
  expect(await send()).toBe(false);
  expect(error.value).toBe('no answer');
});

test('a letter can hold no tables, so each row is a line of its own', () => {
  // The break inside a cell becomes a space, since a real one would look like a new row. The
  // paragraph around `2` is unwrapped without a space, as nothing stands before it in its cell.
  const table =
    '<table><tr><th>Tent</th><th><p><b>2</b></p></th></tr>\n<tr><td>Rope<br>blue</td><td>3</td></tr></table>';
  expect(letterText(firstContent({ html: `<p>Prices</p>${table}`, text: '' }))).toBe(
    'Prices\n\nTent\u20032\nRope blue\u20033',
  );
});

test('a text without HTML becomes paragraphs in which every character is itself', () => {
  // The empty lines at the start leave one empty paragraph, while the three line ends before `C`
  // count as a single gap.
  expect(firstContent({ html: '', text: '\n\nA <b>\nB\n\n\nC & D' })).toBe(
    '<p></p><p>A &lt;b&gt;<br>B</p><p>C &amp; D</p>',
  );
  expect(firstContent({ html: '', text: '' })).toBe('<p></p>');
});

test('quoted words are a quote in the editor, and in the text that it writes', () => {
  // The line with only `> ` becomes empty once its sign is taken off, and so parts the first
  // quoted paragraph from the nested one.
  const text = 'Yes.\n\n---- Original ----\nBob wrote:\n> One\n> two\n> \n> > three';
  const html = firstContent({ html: '', text });
  expect(html).toBe(
    '<p>Yes.</p><p>---- Original ----<br>Bob wrote:</p>' +
      '<blockquote><p>One<br>two</p><blockquote><p>three</p></blockquote></blockquote>',
  );
  // The quote is a block of its own in the editor, so an empty line comes before it when the text
  // is written back.
  expect(letterText(html)).toBe(text.replace('wrote:\n', 'wrote:\n\n'));
  expect(firstContent({ html: '', text: '> '.repeat(100_000) })).toMatch(/^<blockquote>/);
});

test('the text beside the HTML has a line for each line, and no others', () => {
  // The empty paragraph and the end of the list would leave several empty lines; `plainText` cuts
  // each such run down to one.
  const html = '<ul><li><p>one</p></li><li><p>two</p></li></ul><p></p><p>&gt; a<br>&gt; b</p>';
  expect(letterText(html)).toBe('- one\n- two\n\n> a\n> b');
});

test('lists keep their signs and numbers where no HTML is shown', () => {
  // The list starts at 2, so its signs are `2. ` and `3. `. The line after the break is indented
  // by three spaces, the length of its sign, to stay under `sign`.
  const html =
    '<p>Please</p><ol start="2"><li><p>pay</p></li><li><p>sign<br>here</p></li></ol><ul><li><p>tea</p></li></ul>';
  expect(letterText(html)).toBe('Please\n\n2. pay\n3. sign\n   here\n\n- tea');
});
