/*
 * Takes a crew of two agents through discussion, planning and execution, with a model whose
 * answers the tests write. Both tests answer by a function that looks into the request to see who
 * asks and for what. In the first, the shared `script` is swapped between messages to steer the
 * crew, so it must be set before the message that it is meant for. The second works out its
 * answers from the step that a request belongs to, and records the order of the steps in `done`.
 */
import { expect, test } from 'vitest';
import { waitUntil } from '../testing/backend.ts';
import { openScreen, openWorkbench } from '../testing/browser.ts';
import { withModel } from '../testing/chat.ts';
import { finish, markerIn, stepIn } from '../testing/jobs.ts';
import { type ModelAnswer, type ModelRequest, startModelServer, wordsOf } from '../testing/modelServer.ts';

/** Who asks the model: a member, or the manager for its decision on how to go on. */
const speaker = ({ body }: ModelRequest): string => {
  const prompt: string = body.messages[0].content;
  // The demand for strict JSON is looked for first and marks a decision. Otherwise the name comes
  // from the workspace path, so `workspace/ben` gives `ben`. A prompt with neither throws here.
  return prompt.includes('严格只输出 JSON') ? 'decision' : /workspace\/(\w+)/.exec(prompt)![1]!;
};

test('a crew discusses, is interrupted, makes a plan in two steps, and works on its tasks', async () => {
  await using model = await startModelServer();
  let script: Record<string, ModelAnswer> = {};
  model.answerAlways(request => {
    const who = speaker(request);
    const answer = script[who] ?? (who === 'decision' ? '{"action":"discuss"}' : `I am ${who}`);
    // A model takes its time: what the crew reports is there before it speaks.
    return typeof answer === 'string' ? [{ wait: 50 }, { text: answer }] : answer;
  });
  await using workbench = await openWorkbench(withModel(model, { agents: ['ann', 'ben'] }));
  const { page, backend } = workbench;
  const crew = { name: 'Desk', description: 'Texts', agentIds: ['ann', 'ben'], managerAgentId: 'ann' };
  await backend.request('/api/crewai/crews', { body: { ...crew, process: 'hierarchical' } });

  const press = (name: string) => page.getByRole('button', { name, exact: true }).press('Enter');
  const say = async (text: string) => {
    await page.getByPlaceholder('Type a message').fill(text);
    await page.keyboard.press('Enter');
  };
  const message = (text: string) => page.getByRole('article').filter({ hasText: text });
  // Waits for the actions of the message besides its text. A reply that is still being written is
  // awaited with `message` alone, as further down.
  const isSaid = (text: string) => message(text).getByTitle('More actions').waitFor();

  await page.getByRole('button', { name: 'Desk' }).click();
  await say('Shall we?');
  await isSaid('I am ann');
  await isSaid('I am ben');

  // The long pause keeps ann's answer open, so that there is something to interrupt. 'never' would
  // come after it.
  script = { ann: [{ text: 'Well, first of all' }, { wait: 15_000 }, { text: 'never' }] };
  await say('Go on');
  await message('Well, first of all').waitFor();
  // Ann's first words are on the page by now, so the last request is the one that is still being
  // answered. Its `closed` settles when the backend lets go of it, which shows that the
  // interruption reaches the model and not just the page.
  const interrupted = model.requests.at(-1)!;
  script = { ann: 'Sorry.', ben: 'Agreed.' };
  await say('Be short');
  await interrupted.closed;
  await isSaid('Agreed.');
  const conversation = () => page.getByRole('article').allInnerTexts();
  const before = await conversation();
  expect(before.join()).toContain('Interrupted by a new message');
  await page.reload();
  await isSaid('Agreed.');
  // The reloaded page has to rebuild the same texts from what was stored, including the mark of
  // the interruption.
  await expect.poll(conversation).toEqual(before);

  // Whoever closes the page before the crew has answered it has said something all the same.
  const isTaken = Promise.withResolvers<void>();
  await page.route('**/crews/*/run', async route => {
    // The request reaches the backend, but its response is never handed to the page. Reloading
    // waits for `isTaken`, as an earlier reload could cancel the request before the backend has
    // it.
    await route.fetch();
    isTaken.resolve();
  });
  await say('Thank you');
  await isTaken.promise;
  await page.reload();
  await message('Thank you').waitFor();
  await page.unroute('**/crews/*/run');
  // The script is unchanged, so ben answers 'Agreed.' once more. The first came after the
  // interruption, which makes two.
  await waitUntil(async () => (await message('Agreed.').count()) === 2);

  // A plan takes two messages. The decision to propose leads to ann's question, and the user's
  // consent then brings the plan itself between its tags.
  script = {
    decision: '{"action":"propose","mode":"plan"}',
    ann: 'Write, then check. Shall it be a workflow?',
  };
  await say('Make a plan');
  await isSaid('Shall it be a workflow?');
  const plan = { title: 'Two pages', steps: [{ title: 'Write', description: 'Both', agent: 'Agent ben' }] };
  script = { ann: `Here it is. [PLAN]${JSON.stringify(plan)}[/PLAN]` };
  await say('ok');
  await isSaid('Two pages');

  await press('Agents');
  await press('Crews');
  await page.getByRole('button', { name: 'Desk' }).press('Enter');
  const tasks = { 'Agent ben': 'Draft {input}', 'Agent ann': 'Correct it' };
  for (const [name, description] of Object.entries(tasks)) {
    await press('+ Add task');
    // A new task is added at the end, so the last one is the one to fill in.
    const task = page.locator('.task').last();
    await task.getByRole('combobox').selectOption(name);
    await task.getByRole('textbox').fill(description);
  }
  await press('Update');
  await page.getByText('Crew saved').waitFor();

  // Emptied so that the comparison below sees the requests of this run alone.
  model.requests.length = 0;
  script = { ben: 'Dear all', ann: 'Dear friends' };
  await openScreen(page, 'Chat');
  await say('a letter');
  await isSaid('Dear friends');
  await message('[Crew] Execution completed').waitFor();
  const read = model.requests.map(request => [speaker(request), wordsOf(request.body.messages.at(-1))]);
  // `{input}` in ben's task has become 'a letter', and ann's task is followed by what ben wrote.
  // Two requests in all means that no decision is asked for once the crew has tasks.
  expect(read).toEqual([
    ['ben', 'Draft a letter'],
    ['ann', 'Correct it\n\n[上一步产出]\nDear all'],
  ]);
  expect(workbench.problems).toEqual([]);
});

test('a plan that the user agrees to is carried out, and a review sends the work back', async () => {
  await using model = await startModelServer();
  const agents = ['ann', 'ben'];
  await using workbench = await openWorkbench(withModel(model, { agents }));
  const { page, backend } = workbench;
  const crew = { name: 'Desk', description: 'Texts', agentIds: agents, managerAgentId: 'ann' };
  await backend.request('/api/crewai/crews', { body: crew });
  const step = (title: string, agent: string, more = {}) => ({ title, agent, ...more });
  const plan = {
    title: 'Letter',
    steps: [
      step('Write', 'Agent ann'),
      step('Check the facts', 'Agent ben', { stepType: 'review' }),
      step('Check the style', 'Agent ben', { stepType: 'review' }),
      step('Send', ''),
    ],
  };
  const done: number[] = [];
  model.answerAlways(request => {
    // Requests are of three kinds, told apart in this order: the user's consent, which gets the
    // plan; talk without a step marker; and the work on a step.
    const asked = request.body.messages.at(-1).content;
    if (asked.startsWith('用户已确认')) return `Here it is. [PLAN]${JSON.stringify(plan)}[/PLAN]`;
    if (!markerIn(request)) {
      return speaker(request) === 'decision'
        ? '{"action":"propose","mode":"plan"}'
        : 'Shall it be a workflow?';
    }
    const position = stepIn(request);
    done.push(position);
    // The position was recorded just before, so the count includes this request. With `done` at 1,
    // 2, 3 it is 1 and step 3 rejects; at 1, 2, 3, 1, 2, 3 it is 2 and the step passes.
    const isRejected = position === 3 && done.filter(at => at === 3).length === 1;
    const verdict = isRejected ? '驳回' : '通过';
    const isReview = position === 2 || position === 3;
    return finish(request, isReview ? `status: complete\nreview: ${verdict}` : undefined);
  });

  const say = async (text: string) => {
    await page.getByPlaceholder('Type a message').fill(text);
    await page.keyboard.press('Enter');
  };
  await page.getByRole('button', { name: 'Desk' }).click();
  await say('Make a plan for a letter');
  await page.getByText('Shall it be a workflow?').first().waitFor();
  await page.getByRole('article').last().getByTitle('More actions').waitFor();
  await say('Yes, please.');
  const dialog = page.getByRole('dialog', { name: 'Confirm Execution Plan' });
  const redoes = dialog.getByText('Step 1 is done again if this rejects it');
  // Both reviews name step 1. For step 3 this means going back past the other review to the step
  // that did the work.
  await waitUntil(async () => (await redoes.count()) === 2);
  await dialog.getByRole('button', { name: 'Confirm and Run' }).press('Enter');
  await waitUntil(async () => (await backend.json('/api/jobs')).jobs[0]?.status === 'done');
  // The rejection by step 3 repeats everything from step 1, including the review that had already
  // passed, before step 4 gets its turn.
  expect(done).toEqual([1, 2, 3, 1, 2, 3, 4]);
  expect(workbench.problems).toEqual([]);
});
