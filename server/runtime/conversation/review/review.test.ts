/*
 * Checks reviews from the outside: a scripted model gives the answers, runContextReview works
 * through them, and the tests look at the outcome, the requests sent and the snapshot left in the
 * store. Before each test, four events are appended for an agent of its own and covered by a
 * committed segment, so that there is something to review. Tests that need a second review call
 * summariseNext in between, which commits one more segment.
 */
import { beforeAll, beforeEach, describe, expect, it } from 'vitest';
import { reviewOf } from '../../../../testing/chat.ts';
import { type Answer, scriptModel } from '../../../../testing/scriptedTurn.ts';
import { initDb } from '../../../models/db.ts';
import type { LlmCall } from '../../llm/types.ts';
import { createRuntime } from '../../session/runtimeContext.ts';
import type { NewSessionEvent } from '../../session/types.ts';
import type { TurnOptions } from '../../turn/types.ts';
import { estimateToolsTokens, totalMessageTokens } from '../../window/tokens.ts';
import { append, commitSegment, createPendingSegment, getSnapshot, type TaskRecord } from '../store/index.ts';
import type { ConversationScope } from '../types.ts';
import { runContextReview } from './runReview.ts';

let scope: ConversationScope;
beforeAll(() => initDb());
beforeEach(({ task }) => {
  // The database is set up once for the whole file, so the id of the test is what keeps one
  // history apart from the next.
  scope = { agentId: `agent-${task.id}` };
  const history: NewSessionEvent[] = [
    { type: 'user/message', content: 'Build it.' },
    { type: 'assistant/message', toolCalls: [{ id: 'c', name: 'build', arguments: '{}' }] },
    { type: 'tool/result', toolCallId: 'c', name: 'build', content: 'broken', ok: false },
    { type: 'assistant/message', content: 'It is built.' },
  ];
  for (const event of history) append(scope.agentId, { ...event, eventId: id(event.type) });
  const range = {
    startSeq: 1,
    endSeq: 4,
    startEventId: id('user/message'),
    endEventId: id('assistant/message'),
  };
  commitSegment(scope, createPendingSegment(scope, range).segmentId, 'summary');
});

/** Every kind of event has one of this id; of the two assistant's messages it is the first. */
const id = (type: NewSessionEvent['type']) => `${scope.agentId}-${type}`;
const [USER, AGENT, RESULT] = ['user/message', 'assistant/message', 'tool/result'] as const;

const read = (...types: NewSessionEvent['type'][]) => ({
  call: 'read_conversation',
  args: { eventIds: types.map(id) },
});
const finish = (found: object = {}) => ({
  call: 'finish_review',
  args: reviewOf(id(USER), found),
});
const task = (taskId: string, status: TaskRecord['status'] = 'active') => ({
  taskId,
  text: taskId,
  originEventId: id(USER),
  status,
});

/** Has the user say something more, and puts it behind the next summary. */
function summariseNext(content: string): void {
  const { seq, eventId } = append(scope.agentId, { type: 'user/message', content });
  const range = { startSeq: seq, endSeq: seq, startEventId: eventId, endEventId: eventId };
  commitSegment(scope, createPendingSegment(scope, range).segmentId, 'summary');
}

/** Runs a review of a model that answers as scripted, and tells what it was answered. */
async function review(answers: Answer[], options: Partial<TurnOptions> = {}, ctx = createRuntime()) {
  const model = scriptModel(...answers);
  const outcome = await runContextReview(
    ctx,
    's',
    {
      llm: { model: 'm' } as LlmCall,
      contextScope: scope,
      contextLimit: 20_000,
      llmRetryDelays: [0],
      ...options,
    },
    model.stream,
  );
  // The last request holds the results of all calls before it, but not of the calls that answered
  // it. A refusal therefore shows up in errors only if the model was asked once more.
  const last = model.requests.at(-1)?.messages ?? [];
  return {
    outcome,
    requests: model.requests,
    errors: last.flatMap(({ role, content }) => {
      // Only content that opens like a JSON object is parsed; a result without an error adds
      // nothing, because flatMap drops the empty array.
      const isJson = role === 'tool' && String(content).startsWith('{');
      return isJson ? (JSON.parse(String(content)).error ?? []) : [];
    }),
    offered: model.requests.map(({ tools = [] }) =>
      tools.map(tool => tool.function.name.split('_')[0]).join(' '),
    ),
  };
}

describe('a review', () => {
  it('ends with the state of the work as the history shows it', async () => {
    const twice = { text: 'be quick', eventId: id(USER) };
    // The same durable twice leaves one, and of the two entries for t the later one wins, so t
    // ends up completed.
    const submission = finish({ durable: [twice, twice], tasks: [task('t'), task('t', 'completed')] });
    // The search comes after the submission in the same answer; it must not undo the acceptance.
    const { outcome } = await review([read(USER), [submission, { call: 'search_conversation' }]]);
    expect(outcome).toEqual({ ok: true });
    expect(getSnapshot(scope)).toMatchObject({
      phase: 'RUNNING',
      recovery: { goal: { text: 'goal' }, nextStep: 'answer' },
      durable: [twice],
      tasks: [task('t', 'completed')],
    });
  });

  // Answers and errors are functions because the table is built while the tests are collected,
  // when beforeEach has not yet set the scope that id() needs.
  it.each<[string, () => Answer, () => string]>([
    ['nothing cited', () => finish({ goal: null }), () => 'HISTORY_REVIEW_REQUIRED'],
    [
      'an event that was only found',
      () => finish({ unfinished: [{ text: 'x', eventId: 'other' }] }),
      () => 'CITED_EVENT_MUST_BE_READ:other',
    ],
    [
      'a goal that is not the user’s',
      () => finish({ goal: { text: 'x', eventId: id(AGENT) } }),
      () => `USER_AUTHORITY_REQUIRED:${id(AGENT)}`,
    ],
    [
      'a failed tool as proof',
      () => finish({ verifiedDone: [{ text: 'built', eventId: id(RESULT) }] }),
      () => `FAILED_TOOL_IS_NOT_COMPLETION_EVIDENCE:${id(RESULT)}`,
    ],
    ['a missing section', () => finish({ durable: undefined }), () => 'INCOMPLETE_RECOVERY_SECTIONS'],
    ['no next step', () => finish({ nextStep: ' ' }), () => 'MISSING_NEXT_STEP'],
    [
      'an unknown status',
      () => finish({ tasks: [{ ...task('t'), status: 'x' }] }),
      () => 'INVALID_TASK_LIFECYCLE',
    ],
    [
      'a business tool',
      () => ({ call: 'write_file' }),
      () => 'BUSINESS_TOOL_BLOCKED_IN_REVIEWING:write_file',
    ],
    ['broken arguments', () => ({ call: 'finish_review', args: '{"goal' }), () => '工具参数 JSON 非法'],
  ])('refuses %s and goes on', async (_, wrong, error) => {
    // All three events are read first, so a citation of one of them is refused for its kind and
    // not for being unread. The correct submission at the end gives the review a further request,
    // in which the error can be seen.
    const { outcome, errors } = await review([read(USER, AGENT, RESULT), wrong(), finish()]);
    expect(errors).toEqual([error()]);
    expect(outcome).toEqual({ ok: true });
  });

  it('loses no active task', async () => {
    await review([read(USER), finish({ tasks: [task('t')] })]);
    summariseNext('more');
    // The plain finish() leaves out t, which was shown as active, and is refused. Handing it in as
    // superseded is enough, since the rule asks for a status and not for the task to stay active.
    const { errors } = await review([read(USER), finish(), finish({ tasks: [task('t', 'superseded')] })]);
    expect(errors).toEqual(['PREVIOUS_ACTIVE_TASK_OMITTED:t']);
  });

  it('deals with as many tasks as there is room for, and leaves the others as they are', async () => {
    const tasks = Array.from({ length: 80 }, (_, i) => task(`task-${i}`));
    await review([read(USER), finish({ tasks })]);
    summariseNext('more');
    let shown: TaskRecord[] = [];
    const finishShown: Answer = ({ messages }) => {
      // The second message is the payload, after the system prompt. Its tasks are the ones this
      // review has to answer for.
      shown = JSON.parse(String(messages[1]!.content)).tasks;
      return finish({ tasks: shown.map(one => ({ ...one, status: 'completed' })) });
    };
    const { errors, requests } = await review([read(USER), finishShown]);
    expect(errors).toEqual([]);
    // buildReviewPayload aims at a quarter of the 20,000 tokens, which is 5,000. The current
    // segment and the durable list come on top of that, as does the system prompt.
    expect(totalMessageTokens(requests[0]!.messages)).toBeLessThan(8_000);
    const active = getSnapshot(scope).tasks.filter(({ status }) => status === 'active');
    // Tasks that were not shown keep their status: with 30 shown and completed, 50 would still be
    // active.
    expect(active).toHaveLength(80 - shown.length);
  });

  it('leaves what the user has said for good until the user takes it back', async () => {
    // Both rest on the same event but differ in text, so neither replaces the other. They become
    // durableId 1 and 2.
    const [short, german] = ['Answer briefly.', 'Write German.'].map(text => ({ text, eventId: id(USER) }));
    await review([read(USER), finish({ durable: [short, german] })]);
    const { eventId } = append(scope.agentId, { type: 'user/message', content: 'You may write more now.' });
    const standing = () => getSnapshot(scope).durable;
    const readLast = { call: 'read_conversation', args: { eventIds: [eventId] } };
    const goal = { text: 'goal', eventId };

    summariseNext('more');
    await review([readLast, finish({ goal })]);
    // The second submission named neither of them; leaving a durable out does not end it.
    expect(standing()).toEqual([short, german]);

    summariseNext('still more');
    const byAgent = finish({ goal, ended: [{ durableId: 1, eventId: id(AGENT) }] });
    const unknown = finish({ goal, ended: [{ durableId: 3, eventId }] });
    // Hands in the German one again while ending the first. Afterwards it must stand once, not
    // twice.
    const submitted = finish({ goal, durable: [german], ended: [{ durableId: 1, eventId }] });
    // The agent's message is read beforehand so that byAgent fails on authority. unknown fails
    // because only two entries stand and it names the third.
    const { errors } = await review([read(AGENT), readLast, byAgent, unknown, submitted]);
    expect(errors).toEqual([`USER_AUTHORITY_REQUIRED:${id(AGENT)}`, 'UNKNOWN_DURABLE:3']);
    expect(standing()).toEqual([german]);
  });

  it('is brought to an end by its limits, and may still read what it lacks', async () => {
    const wrongGoal = finish({ goal: { text: 'x', eventId: id(AGENT) } });
    const { outcome, offered } = await review(
      [
        { call: 'search_conversation' },
        finish(),
        read(USER, AGENT),
        wrongGoal,
        { call: 'search_conversation' },
        read(USER),
        'I am done.',
        finish(),
      ],
      { reviewLimits: { hardCalls: 1 } },
    );
    const all = 'search read finish';
    // One search uses up hardCalls, so the second request offers finish alone. Citing an unread
    // event brings read back, and reading leads to finish again. The goal citing the agent opens
    // all tools for one request; the search after it leaves read and finish. Mere talk in the
    // seventh request changes nothing, and the eighth is accepted.
    expect(offered).toEqual([all, 'finish', 'read finish', 'finish', all, 'read finish', 'finish', 'finish']);
    expect(outcome).toEqual({ ok: true });
  });

  it('reminds a model that keeps finding the same', async () => {
    const again = { call: 'search_conversation' };
    const { requests } = await review([again, again, again, again, read(USER), finish()]);
    const reminders = requests
      .at(-1)
      ?.messages.filter(({ content }) => String(content).startsWith('回顾软提醒'));
    // fitReview shortens tool results only, so every system message is still in the last request.
    // A count of one shows that the reminder was not repeated.
    expect(reminders).toHaveLength(1);
  });

  it('keeps its requests inside the window, however much it reads', async () => {
    const long = append(scope.agentId, { type: 'user/message', content: '字'.repeat(50_000) });
    const page = (offset: number) => ({
      call: 'read_conversation',
      args: { eventIds: [long.eventId], offset, limitChars: 6000 },
    });
    // The offsets advance by limitChars, so the five pages cover 30,000 characters without
    // overlapping.
    const pages = [0, 6000, 12_000, 18_000, 24_000].map(page);
    const { outcome, requests } = await review([
      ...pages,
      finish({ goal: { text: 'read', eventId: long.eventId } }),
    ]);
    expect(outcome).toEqual({ ok: true });
    for (const { messages, tools } of requests) {
      // fitReview aims at three quarters of 20,000, which is 15,000 with the tools counted. It
      // never shortens the newest result, so that one has to fit by its own size.
      expect(totalMessageTokens(messages) + estimateToolsTokens(tools)).toBeLessThan(16_000);
    }
  });

  it('survives a broken connection, and says so', async () => {
    const heard: string[] = [];
    const ctx = createRuntime();
    for (const name of ['agent/llm-retry', 'agent/llm-recovered'] as const) {
      ctx.on(name, () => void heard.push(name));
    }
    const answers = [{ fail: 'fetch failed' }, read(USER), finish()];
    expect((await review(answers, {}, ctx)).outcome).toEqual({ ok: true });
    // The order matters: the retry is raised while the model is still being asked, the recovery
    // only once a whole answer is there.
    expect(heard).toEqual(['agent/llm-retry', 'agent/llm-recovered']);
  });

  it('does not hold the chat for good when its model never submits anything', async () => {
    await review([read(USER), finish({ tasks: [task('t')] })]);
    summariseNext('more');
    const turn = new AbortController();
    const stop = () => {
      // Aborts during the fourth answer without a call, the one at which the review would give up
      // anyway. The abort is looked at first, so the outcome is cancelled and not ok.
      turn.abort();
      return 'I am done.';
    };
    const limits = { reviewLimits: { hardSteps: 2 }, signal: turn.signal };
    expect((await review(['Yes.', 'Yes.', 'Yes.', stop], limits)).outcome).toEqual({ reason: 'cancelled' });
    // READY and not REVIEWING: the low step limit had made the review converge, so the earlier
    // result was carried over before the cancellation was reported.
    expect(getSnapshot(scope)).toMatchObject({ phase: 'READY', tasks: [task('t')] });
  });

  // The last column is the number of requests before giving up. Talk ends at
  // MAX_ANSWERS_WITHOUT_CALLS and equal submissions at MAX_SAME_SUBMISSIONS, both 4. Searching
  // gets 24 requests until the review converges and then the 16 of MAX_FINAL_ATTEMPTS.
  it.each<[string, Answer, number]>([
    ['only talks', 'I am done.', 4],
    ['only searches', { call: 'search_conversation' }, 24 + 16],
    ['makes up what it cites', { call: 'finish_review', args: reviewOf('made-up') }, 4],
  ])('gives up on a model that %s, and goes on from the last result', async (_, answer, cost) => {
    await review([read(USER), finish({ tasks: [task('t')] })]);
    summariseNext('more');
    // The single scripted answer serves every request, up to 40 of them.
    const { outcome, requests } = await review([answer]);
    expect(outcome).toEqual({ ok: true });
    expect(requests).toHaveLength(cost);
    expect(getSnapshot(scope)).toMatchObject({ phase: 'RUNNING', tasks: [task('t')] });
  });

  it('lets a chat go on whose provider takes no review at all', async () => {
    await review([read(USER), finish()]);
    summariseNext('more');
    // 400 is one of the statuses in refusesReviews, so the last result is carried over although
    // the review neither converged nor gave up. The turn still ends in an error, but the phase is
    // READY.
    const refusal = Object.assign(new Error('400 tools are not supported'), { status: 400 });
    expect((await review([{ fail: refusal }])).outcome).toMatchObject({ reason: 'error' });
    expect(getSnapshot(scope).phase).toBe('READY');
  });

  it('leaves the rest for the next turn when the model fails for good', async () => {
    const { outcome } = await review([{ fail: 'bad key' }]);
    expect(outcome).toMatchObject({
      reason: 'error',
      error: { message: '上下文恢复未完成，未执行任何后续业务工具：bad key' },
    });
    // Nothing is carried over for this failure, so the review stays open.
    expect(getSnapshot(scope).phase).toBe('REVIEWING');
  });
});
