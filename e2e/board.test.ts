/*
 * Takes the Workflows screen through the life of a job: built, edited, run, repaired, scheduled
 * and deleted. The model's answers are written so that they depend on the step and on what the
 * request contains, which makes a run show whether the right text has reached it. Promises hold
 * single answers back while the page is looked at in the middle of a run. Most outcomes are
 * checked twice over, on the page and in what the backend has stored, and changes made straight at
 * the backend play the part of other users and agents.
 */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { appCalls, withApps } from '../testing/apps.ts';
import { type TestBackend, waitUntil } from '../testing/backend.ts';
import { openScreen, openWorkbench } from '../testing/browser.ts';
import { withModel } from '../testing/chat.ts';
import { addJob, askedIn, finish, markerIn, stepIn } from '../testing/jobs.ts';
import { startModelServer } from '../testing/modelServer.ts';

/**
 * Exact, because short names such as "Run" or "Delete" are contained in longer ones.
 */
const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });
/**
 * Focuses the button and presses Enter, so it works without the mouse. The last match is taken,
 * since a form or panel can repeat a name that stands earlier in the page.
 */
const press = (page: Page, name: string) => button(page, name).last().press('Enter');
const openBoard = (page: Page) => openScreen(page, 'Workflows');
/**
 * Counted from 1, as the form shows it. The name matches in part, so "Step 1" would also find a
 * tenth step; forms here stay well below that.
 */
const part = (page: Page, position: number) => page.getByRole('region', { name: `Step ${position}` });
/**
 * Each heading gives title and state on two lines, such as "One" and "Completed" with a line break
 * between.
 */
const marks = (page: Page) => page.locator('li h3').allInnerTexts();

const jobsOf = async (backend: TestBackend) => (await backend.json('/api/jobs')).jobs;
const stepsOf = async (backend: TestBackend, id: string) =>
  (await backend.json(`/api/jobs/${id}/steps`)).steps;
/**
 * Returns a function for waitUntil to call again and again. The job has to exist, and any status
 * other than in-progress counts as an end, be it done or failed.
 */
const hasEnded = (backend: TestBackend, id: string) => async () =>
  (await jobsOf(backend)).find((job: { id: string }) => job.id === id).status !== 'in-progress';

test('with the keyboard alone, a job is built, run, sent back by its review, and read', async () => {
  await using model = await startModelServer();
  let reviews = 0;
  // The review rejects the first time and passes the second, in Chinese words. The steps thus run
  // in the order 1, 2, 1, 2, 3.
  model.answerAlways(request => {
    if (stepIn(request) !== 2) return finish(request);
    reviews++;
    return finish(request, `status: complete\nreview: ${reviews === 1 ? '驳回' : '通过'}`);
  });
  await using workbench = await openWorkbench(withModel(model, { agents: ['ada', 'ben'] }));
  const { page, backend, problems } = workbench;
  // Tab moves on after each text, so the texts must come in the order of the fields. In the list
  // of agents, typing an option's name selects it.
  const type = async (...texts: string[]) => {
    for (const text of texts) {
      await page.keyboard.type(text);
      await page.keyboard.press('Tab');
    }
  };
  await openBoard(page);
  await press(page, 'New Job');
  await type('Report', 'Every week');
  await press(page, '+ Add Task');
  // The agents have to be in the list before one can be chosen by typing. Options of a closed list
  // don't count as visible, hence the wait for attached.
  await page.getByRole('option', { name: 'Agent ada' }).waitFor({ state: 'attached' });
  await type('Collect', 'Agent ada', 'All files');
  await press(page, '+ Add Review');
  await type('Check', 'Agent ben', 'Totals');
  // Refused, as the review is the last step so far. The form keeps what it has, and the third step
  // is added to it.
  await press(page, 'Create');
  await page.getByText('The last step cannot be a review; review must be a middle step').waitFor();
  await press(page, '+ Add Task');
  await type('Write', 'Agent ada');
  // Refused again, now for the missing targets of the review. Both are then typed without a click
  // or a Tab to reach them.
  await press(page, 'Create');
  await page.getByText('Step "Check" is a review step; both pass and reject targets are required').waitFor();
  // What is missing has the keyboard.
  await type('Step 3', 'Step 1');
  await press(page, 'Create');

  await page.getByRole('heading', { name: 'Report', level: 2 }).waitFor();
  const [job] = await jobsOf(backend);
  // What opens the card doesn't lie over what tells more of it.
  await page.locator('article').getByTitle(job.id).hover();
  const steps = await stepsOf(backend, job.id);
  // The array also fixes order and number of the steps. The agent is stored with a prefix that the
  // form doesn't show.
  expect(steps).toMatchObject([
    { title: 'Collect', description: 'All files', agent: 'CrewAI:ada', step_type: 'task' },
    { title: 'Check', step_type: 'review' },
    { title: 'Write' },
  ]);
  // The form names the targets by position, Step 3 and Step 1, but what is stored are step ids,
  // inside a JSON string.
  expect(JSON.parse(steps[1].transitions)).toEqual({ pass: steps[2].id, fail: steps[0].id });

  await press(page, 'Run');
  await page.getByText('Last run').waitFor();
  expect(reviews).toBe(2);
  // Step 1 is asked twice, and index 1 is the time after the rejection. Only that request can
  // carry the reviewer's objection.
  const again = model.requests.filter(request => stepIn(request) === 1)[1]!;
  expect(askedIn(again)).toContain('**审核驳回意见');

  // From the card on the graph to what its step is, and to what it did.
  await page.locator('.vue-flow__node button').first().press('ArrowDown');
  await page.keyboard.press('Enter');
  await page.getByText('Reject → Step 1: Collect').waitFor();
  // The arrow key moves to the tab on the left, as it does in any tab list, and that one holds the
  // runs.
  await page.getByRole('tab', { name: 'Step Details' }).press('ArrowLeft');
  await page.locator('.runs button').first().press('Enter');
  await page.getByText('Result 2\n\nDone').waitFor();
  // Five answers were given, but each step appears once, in the order of the job. Index 0 must
  // read "Result 1", and so on up to "Result 3".
  expect(await page.locator('.result').allInnerTexts()).toEqual(
    ['Collect\nAgent ada', 'Check\nAgent ben', 'Write\nAgent ada'].map((step, at) =>
      expect.stringContaining(`${step}\nCompleted\nResult ${at + 1}`),
    ),
  );
  expect(problems).toEqual([]);
});

test('long results of a job stand where they were after a look at another screen', async () => {
  await using model = await startModelServer();
  // Sixty paragraphs for each step are far more than fits a window 400 pixels high, so there is
  // something to scroll.
  model.answerAlways(request => `${'Another line\n\n'.repeat(60)}${finish(request)}`);
  const browser = { viewport: { width: 1280, height: 400 } };
  await using workbench = await openWorkbench({ ...withModel(model), browser });
  const { page, backend } = workbench;
  await addJob(backend, [{ title: 'Collect' }, { title: 'Write' }, { title: 'Check' }]);
  await openBoard(page);
  await press(page, 'Report');
  await press(page, 'Run');
  await page.getByText('Last run').waitFor();
  // Used for both tabs. The box must match a single element in either, or evaluate would fail.
  const isKept = async () => {
    const box = page.locator('aside .scroll, aside .record');
    await box.getByText('Another line').first().waitFor();
    // The position is read back, because the browser cuts it to what the content allows and it may
    // be less than 500.
    const place = await box.evaluate(element => {
      element.scrollTo({ top: 500 });
      return element.scrollTop;
    });
    // At 0 the comparison below would hold even if nothing were remembered.
    expect(place).toBeGreaterThan(0);
    // A scroll event comes only after scrollTo has returned. The pause gives the page time to take
    // note before it is left.
    await page.waitForTimeout(200);
    await openScreen(page, 'Chat');
    await openBoard(page);
    // The text has to be laid out again before the box can scroll that far, so the place is
    // awaited and not read once.
    await waitUntil(async () => (await box.evaluate(element => element.scrollTop)) === place, 5000);
  };
  await page.getByRole('tab', { name: 'Timeline' }).press('Enter');
  await isKept();
  await page.getByRole('tab', { name: 'History' }).press('Enter');
  await page.locator('.runs button').first().press('Enter');
  await isKept();
});

test('a failed run is repaired where it failed, with a note', async () => {
  await using model = await startModelServer();
  const isLate = Promise.withResolvers<void>();
  // Step 2 fails until its request contains the note typed at the retry, so success proves that
  // the note arrived. Step 3 waits for isLate and is still running when the user declares it
  // complete.
  model.answerAlways(request => {
    if (stepIn(request) === 2 && !askedIn(request).includes('Look into ledger.csv')) {
      return `${markerIn(request)}\nstatus: error\nmessage: There is no ledger`;
    }
    return stepIn(request) === 3
      ? [{ until: isLate.promise }, { text: String(finish(request)) }]
      : finish(request);
  });
  await using workbench = await openWorkbench(withModel(model));
  const { page, backend } = workbench;
  const { id, stepIds } = await addJob(
    backend,
    ['One', 'Two', 'Three'].map(title => ({ title })),
  );
  await openBoard(page);
  await press(page, 'Report');
  await button(page, 'Run').click();
  await page.getByText('There is no ledger').waitFor();
  await page.locator('article').getByText('Failed').waitFor();
  // The failure stops the run: step 3 was never started.
  expect(await marks(page)).toEqual(['One\nCompleted', 'Two\nFailed', 'Three\nPending']);

  await button(page, 'Retry').click();
  // Typed without a click, as Retry puts the keyboard into the field for the note.
  await page.keyboard.type('Look into ledger.csv');
  // It stays while the user looks something up.
  await page.getByRole('tab', { name: 'History' }).click();
  await page.getByRole('tab', { name: 'Timeline' }).click();
  await button(page, 'Confirm Retry').click();
  await page.locator('.step--run', { hasText: 'Three' }).waitFor();
  await page.locator('.side').getByText('Running').waitFor();
  // While the job runs, the edit button carries the reason for its lock as its name.
  expect(await button(page, 'Job is running. Stop it before editing').isDisabled()).toBe(true);
  // Ends step 3 by hand while the model still owes its answer.
  await button(page, 'Complete').click();
  await page.locator('article').getByText('Last run').waitFor();
  await page.locator('li', { hasText: 'Manually marked complete by user' }).waitFor();
  expect(await page.locator('li .output').allInnerTexts()).toContain('Result 1\n\nDone');
  // The late answer is let go before the job is read, which must say done all the same.
  isLate.resolve();
  expect((await jobsOf(backend))[0]).toMatchObject({
    status: 'done',
    lastExecution: { status: 'completed' },
  });

  // One entry of a step's history, then all of it.
  await backend.request(`/api/job-steps/${stepIds[0]}`, {
    method: 'PATCH',
    body: { history: JSON.stringify(['old', 'new'].map(output => ({ output, archivedAt: output }))) },
  });
  // From now on each step fails, with some text before the marker and a message after it. The
  // output of such a step consists of both.
  model.answerAlways(request => `It is locked\n${markerIn(request)}\nstatus: error\nmessage: No`);
  // The new run moves the last result of step 1 into its history, which then holds old, new and
  // "Result 1": three entries.
  await backend.json('/api/workflow/start', { body: { jobId: id } });
  await waitUntil(hasEnded(backend, id));
  const step = page.locator('li', { has: page.getByRole('heading', { name: 'One' }) });
  // The first match is the upper one, so Delete hits the oldest entry. Of the outputs then left,
  // the current one comes first and the history follows from old to new.
  const click = (name: string) => step.getByRole('button', { name }).first().click();
  await click('History (3)');
  await click('Delete');
  await step.getByText('History (2)').waitFor();
  await step.getByText('old').waitFor({ state: 'detached' });
  expect(await step.locator('.output').allInnerTexts()).toEqual([
    'It is locked\n\nNo',
    'new',
    'Result 1\n\nDone',
  ]);
  await click('Clear all history');
  await step.getByText('History (').waitFor({ state: 'detached' });
});

test('a stopped job goes on at its step after another one was deleted', async () => {
  await using model = await startModelServer();
  // Step 2 begins its answer and then falls silent for a minute, so the job can be stopped in the
  // middle of it.
  model.answerAlways(request =>
    stepIn(request) === 2 ? [{ text: 'Dear' }, { wait: 60_000 }] : finish(request),
  );
  await using workbench = await openWorkbench(withModel(model));
  const { page, backend } = workbench;
  const titles = ['Read', 'Write', 'Send'];
  const { id, stepIds } = await addJob(
    backend,
    titles.map(title => ({ title })),
  );
  await backend.json('/api/workflow/start', { body: { jobId: id } });
  // The second request is that of step 2; with it step 1 has ended and step 2 is under way.
  await waitUntil(() => model.requests.length === 2);
  await backend.json(`/api/jobs/${id}/cancel`, { method: 'POST' });
  await openBoard(page);
  await press(page, 'Report');
  await page.getByRole('tab', { name: 'Timeline' }).click();
  const retryAt = (title: string) =>
    page.locator('li', { hasText: title }).getByRole('button', { name: 'Retry' });
  await retryAt('Write').waitFor();
  // Write moves from the second place to the first. If the page remembered the stopped step by its
  // position, Retry would now stand at Send.
  await backend.request(`/api/job-steps/${stepIds[0]}`, { method: 'DELETE' });
  await page.locator('li', { hasText: 'Read' }).waitFor({ state: 'detached' });
  await retryAt('Write').waitFor();
  expect(await retryAt('Send').count()).toBe(0);

  // The old answers would stall whichever step is second, and that is Send from now on.
  model.answerAlways(finish);
  await retryAt('Write').click();
  await button(page, 'Confirm Retry').click();
  // The retry runs Write and then goes on to Send. join puts a comma between the two headings.
  await waitUntil(async () => (await marks(page)).join() === 'Write\nCompleted,Send\nCompleted');
});

test('a letter is written, rejected, corrected and published, and each end reads alike everywhere', async () => {
  await using model = await startModelServer();
  const hasTime = Promise.withResolvers<void>();
  const sunday = 'We deliver on Sundays';
  // The sentence has 16 characters, so 400 of them make 6,400. A request that contains this text
  // has therefore got the letter in full and not an extract.
  const letter = (end: string) => `# Dear customers\n\n${'Spring is here. '.repeat(400)}\n\n- ${end}`;
  const objection = `The letter says "${sunday}", which is wrong`;
  // Each answer depends on what the request brings along. Step 1 corrects the letter only if it
  // sees both its old text and the objection, step 2 rejects only the old text, and step 3 admits
  // it when it got the wrong one. The lines for status and review are spelled differently on
  // purpose of variety: bold, with a full-width colon, with words after the verdict.
  model.answerAlways(request => {
    const [asked, marker] = [askedIn(request), markerIn(request)];
    if (stepIn(request) === 1) {
      const isAgain = asked.includes(letter(sunday)) && asked.includes(objection);
      return `${letter(isAgain ? 'We deliver on Mondays' : sunday)}\n\n${marker}\n**status**: complete`;
    }
    if (stepIn(request) === 2) {
      const isWrong = asked.includes(`的输出\n\n${letter(sunday)}`);
      return `${isWrong ? objection : ''}\n${marker}\nstatus：complete\n**Review:** ${isWrong ? 'Rejected, see above' : 'Approved.'}`;
    }
    const text = asked.includes(letter('We deliver on Mondays')) ? 'Published' : 'Published the wrong one';
    return [{ until: hasTime.promise }, { text: `${text}\n${marker}\nstatus: complete` }];
  });
  await using workbench = await openWorkbench(withModel(model));
  const { page, backend } = workbench;
  // The targets are given as positions here: on to step 3 when passed, back to step 1 when
  // rejected.
  const { id } = await addJob(backend, [
    { title: 'Write' },
    { title: 'Check', stepType: 'review', transitions: '{"pass":"3","fail":"1"}' },
    { title: 'Publish' },
  ]);
  const [card, panel] = [page.locator('article'), page.locator('.pane--detail')];
  // Looks for the same end in three places: the card, the details and the list of runs. The second
  // round follows a reload, so it reads what is stored and not what the page happened to remember.
  // It leaves the Timeline open for the steps after it.
  const readsAs = async (onCard: string | RegExp, state: string) => {
    for (const isReloaded of [false, true]) {
      if (isReloaded) await page.reload();
      await openBoard(page);
      await press(page, 'Report');
      await card.getByText(onCard).waitFor();
      await panel.locator('dd').getByText(state, { exact: true }).waitFor();
      await page.getByRole('tab', { name: 'History' }).click();
      await page.locator('.runs .meta', { hasText: state }).first().waitFor();
    }
    await page.getByRole('tab', { name: 'Timeline' }).click();
  };
  await openBoard(page);
  await press(page, 'Report');
  await button(page, 'Run').click();
  await page.locator('li', { hasText: 'Publish' }).getByText('Running').waitFor();
  // What is done can be read while the run goes on.
  await page.locator('li h1', { hasText: 'Dear customers' }).waitFor();
  // Write, check, write, check and publish. The fifth answer is held back, so the job stays at the
  // last step.
  expect(model.requests).toHaveLength(5);

  // hasTime is still open, so the stop meets a step that is waiting for its answer. It is resolved
  // only after the retry has been confirmed.
  await button(page, 'Stop').click();
  await readsAs(/^Last run.*Cancelled$/, 'Cancelled');
  await button(page, 'Retry').click();
  await button(page, 'Confirm Retry').click();
  hasTime.resolve();
  await waitUntil(async () => (await jobsOf(backend))[0].status === 'done');
  // A completed run shows no state on the card: the pattern allows no dot after "Last run", where
  // a state would follow.
  await readsAs(/^Last run[^·]*$/, 'Completed');
  // Exact, as "Published the wrong one" would match otherwise.
  await page.getByText('Published', { exact: true }).waitFor();
  // Write and Check ran twice, so each has one earlier result put away. Publish was stopped before
  // it had any, and its history is empty.
  const histories = (await stepsOf(backend, id)).map((step: any) => step.history.length);
  expect(histories).toEqual([1, 1, 0]);

  model.answerAlways(request => `${markerIn(request)}\nstatus: error\nmessage: No paper`);
  await button(page, 'Run').click();
  await page.getByText('No paper').waitFor();
  await readsAs('Failed', 'Failed');
  // After a failure the job itself is idle again and can be run. The word "Failed" on the card
  // comes from its last run.
  expect((await jobsOf(backend))[0].status).toBe('idle');
});

test('a new job appears whole or not at all, and nothing that was typed gets lost', async () => {
  await using workbench = await openWorkbench(withModel(await startModelServer()));
  const { page, backend } = workbench;
  await openBoard(page);
  await press(page, 'New Job');
  await page.keyboard.type('Report');
  // Turns the schedule on and leaves its settings alone, which is why the saved job is expected to
  // run daily at 09:00.
  await page.getByRole('switch').check();
  for (const position of [1, 2]) {
    await press(page, '+ Add Task');
    await part(page, position).getByLabel('Title').fill(`Step ${position}`);
    await part(page, position).getByLabel('Agent').selectOption({ index: 1 });
  }
  let created = 0;
  // Counts from 0, so the first step is saved, the request for the second is cut off, and later
  // ones pass. The failure comes when the job and one step already exist, and both must be gone
  // again.
  await page.route('**/api/jobs/*/steps', route => (created++ === 1 ? route.abort() : route.continue()));
  await press(page, 'Create');
  await page.getByText('Save failed: Network connection failed').waitFor();
  expect(await jobsOf(backend)).toEqual([]);

  await page.keyboard.press('Escape');
  await page.keyboard.press('Escape');
  // The click goes to the corner, because the middle of the scrim lies under the form. Neither
  // this nor the two Escapes may throw the form away: its texts are still there to be saved.
  await page
    .locator('.scrim')
    .first()
    .click({ position: { x: 5, y: 5 } });
  await button(page, 'Save & Close').click();
  await page.getByRole('tab', { name: 'Details', exact: true }).waitFor();
  expect(await jobsOf(backend)).toMatchObject([
    { title: 'Report', type: 'recurring', scheduleType: 'daily', scheduleTimes: ['09:00'], stepCount: 2 },
  ]);
});

test('an edit takes only its own changes along, and asks before it is left', async () => {
  await using workbench = await openWorkbench(withModel(await startModelServer()));
  const { page, backend } = workbench;
  const titles = ['One', 'Two', 'Three', 'Four'];
  const { id, stepIds } = await addJob(
    backend,
    titles.map(title => ({ title, agent: 'agent-001' })),
  );
  // A job with neither steps nor an agent, to see that a run is refused with a reason.
  await addJob(backend, [], { title: 'Other', agent: '' });
  await openBoard(page);
  await press(page, 'Other');
  await press(page, 'Run');
  await page.getByText('Job must specify an execution agent').waitFor();
  await press(page, 'Report');
  await press(page, 'Edit');
  await page.getByLabel('Job name').fill('Given up');
  // Cancel drops the draft, so the next Edit starts from the stored name.
  await press(page, 'Cancel');
  await press(page, 'Edit');
  expect(await page.getByLabel('Job name').inputValue()).toBe('Report');
  await page.getByLabel('Job name').fill('Weekly report');
  await part(page, 1).getByLabel('Title').fill('First');
  // The graph follows the form before anything is saved.
  await page.locator('.vue-flow__node').getByText('First').waitFor();
  // The second Enter goes to whatever has the focus. It has to stay on the button of the moved
  // step, so that First goes from place 1 to 2 and then to 3.
  await part(page, 1).getByRole('button', { name: 'Move down' }).press('Enter');
  await page.keyboard.press('Enter');

  // Others change two descriptions while the form is open. The form still holds the old ones and
  // must not write them back.
  const change = (path: string, body: object) => backend.request(path, { method: 'PATCH', body });
  await change(`/api/jobs/${id}`, { description: 'By an agent' });
  await change(`/api/job-steps/${stepIds[1]}`, { description: 'By an agent, too' });
  // Two ways out, another job and another screen. Both must ask first, and Escape means to stay
  // with the draft.
  for (const leave of [() => press(page, 'Other'), () => openScreen(page, 'Chat')]) {
    await leave();
    await page.getByText('Unsaved changes').waitFor();
    await page.keyboard.press('Escape');
  }
  expect(await page.getByLabel('Job name').inputValue()).toBe('Weekly report');

  await part(page, 4).getByRole('button', { name: 'Delete' }).click();
  await page.getByRole('dialog').getByRole('button', { name: 'Delete' }).click();
  await part(page, 4).waitFor({ state: 'detached' });
  // Until the job is saved, Cancel brings it back.
  expect(await stepsOf(backend, id)).toHaveLength(4);
  await press(page, 'Save');
  await page.getByLabel('Job name').waitFor({ state: 'detached' });
  // The name comes from the form and the description from the change made meanwhile.
  expect((await jobsOf(backend)).find((job: { id: string }) => job.id === id)).toMatchObject({
    title: 'Weekly report',
    description: 'By an agent',
  });
  // Four is gone, First stands last after its two moves, and Two has kept the description it got
  // from outside.
  expect(await stepsOf(backend, id)).toMatchObject([
    { title: 'Two', description: 'By an agent, too' },
    { title: 'Three' },
    { title: 'First', agent: 'CrewAI:agent-001' },
  ]);
});

test('a job is saved whole or not at all when others have deleted steps of it', async () => {
  await using workbench = await openWorkbench(withModel(await startModelServer()));
  const { page, backend } = workbench;
  const titles = ['One', 'Two', 'Three', 'Four'];
  const { id, stepIds } = await addJob(
    backend,
    titles.map(title => ({ title, agent: 'agent-001' })),
  );
  const stored = async () => (await stepsOf(backend, id)).map(({ title }: { title: string }) => title);
  await openBoard(page);
  await press(page, 'Report');
  await press(page, 'Edit');
  await part(page, 1).getByLabel('Title').fill('First');
  await part(page, 3).getByLabel('Title').fill('Third');
  await press(page, '+ Add Task');
  await part(page, 5).getByLabel('Title').fill('Fifth');
  await part(page, 5).getByRole('combobox').selectOption({ index: 1 });
  // Takes away Two, which the form has left as it was, and Three, which it has renamed. Only the
  // second is a conflict that the user must settle.
  for (const step of stepIds.slice(1, 3))
    await backend.request(`/api/job-steps/${step}`, { method: 'DELETE' });
  await press(page, 'Save');
  await page.getByText('Step "Third" was deleted elsewhere. Remove it here to save the rest').waitFor();
  // The refusal comes before anything is written: First and Fifth are both missing here.
  expect(await stored()).toEqual(['One', 'Four']);

  // Third still has position 3, so Two stands in the form as well. It is not created anew by the
  // later save: the last check finds First, Four and Fifth.
  await part(page, 3).getByRole('button', { name: 'Delete' }).click();
  await page.getByRole('dialog').getByRole('button', { name: 'Delete' }).click();
  await page.getByRole('switch').press('Space');
  // A schedule without a time makes the form invalid. Again nothing of it may be stored, not even
  // the steps that are in order.
  await page.getByLabel('Run times').last().fill('');
  await press(page, 'Save');
  await page.getByText('Please set a run time').waitFor();
  expect(await stored()).toEqual(['One', 'Four']);
  await page.getByLabel('Run times').last().fill('10:00');
  await press(page, 'Save');
  await page.getByLabel('Job name').waitFor({ state: 'detached' });
  expect(await stored()).toEqual(['First', 'Four', 'Fifth']);
});

test('what a lost connection has left in a job is told, and goes when it is taken out of the form', async () => {
  await using workbench = await openWorkbench(withModel(await startModelServer()));
  const { page, backend } = workbench;
  const { id } = await addJob(backend, [{ title: 'One', agent: 'agent-001' }]);
  const stored = async () => (await stepsOf(backend, id)).map(({ title }: { title: string }) => title);
  await openBoard(page);
  await press(page, 'Report');
  await press(page, 'Edit');
  await part(page, 1).getByLabel('Title').fill('First');
  await press(page, '+ Add Task');
  await part(page, 2).getByLabel('Title').fill('Second');
  await part(page, 2).getByRole('combobox').selectOption({ index: 1 });
  // Cuts off changes to existing steps, while a new step is added under the address of its job and
  // gets through. The save therefore stops halfway, with Second stored and One not renamed. Taking
  // Second back would need the blocked address too.
  await page.route('**/api/job-steps/*', route => route.abort());
  await press(page, 'Save');
  await page.getByText('Some of the changes are already in the job').waitFor();
  expect(await stored()).toEqual(['One', 'Second']);
  await page.unroute('**/api/job-steps/*');

  // Second is in the job already, so taking it out of the form must delete it there and not just
  // forget a draft.
  await part(page, 2).getByRole('button', { name: 'Delete' }).click();
  await page.getByRole('dialog').getByRole('button', { name: 'Delete' }).click();
  await press(page, 'Save');
  await page.getByLabel('Job name').waitFor({ state: 'detached' });
  expect(await stored()).toEqual(['First']);
});

test('the board shows what the chat asks for, and lets go of what others delete', async () => {
  await using model = await startModelServer();
  model.answerAlways(request => finish(request));
  await using workbench = await openWorkbench(withModel(model));
  const { page, backend } = workbench;
  const { id } = await addJob(backend, [{ title: 'One' }]);
  await backend.json('/api/workflow/start', { body: { jobId: id } });
  await page
    .getByRole('button', { name: /^System Notifications/ })
    .first()
    .click();
  const view = page.getByRole('button', { name: 'Click here to view job execution' });
  await view.waitFor();
  const notices = await page.locator('.msgs').innerText();
  expect(notices).toMatch(/: Result 1\s+Done/);
  // The markers by which the backend knows a step's end are not meant for the reader.
  expect(notices).not.toContain('[WORKFLOW');
  // Leads from the notice to the list of runs of that job, where the run can be deleted without
  // the job.
  await view.click();
  await page.locator('.runs').getByText('Completed').waitFor();
  await page.locator('.runs').getByRole('button', { name: 'Delete' }).click();
  await page.getByRole('dialog').getByRole('button', { name: 'Delete' }).click();
  await page.getByText('This job has never run').waitFor();

  // The wait starts before the deletion, so the message is caught even if it is gone by the time
  // the panel has emptied.
  const isTold = page.getByText('Job deleted').waitFor();
  await backend.request(`/api/jobs/${id}`, { method: 'DELETE' });
  await page.getByText('Select a job to view its flow').waitFor();
  await isTold;
});

test('a job that its mini app has paused is nowhere said to start by itself', async () => {
  await using workbench = await openWorkbench(withApps({}));
  const { page, backend } = workbench;
  const { id } = await addJob(backend, [{ title: 'One' }], { type: 'recurring', scheduleTimes: ['09:00'] });
  const { ask } = appCalls(() => backend);
  // Publishing gives the app the id of the job, and pausing needs the app, so this comes first.
  await ask(`PUT /${id}/publish`, {});
  await ask(`PUT /${id}/schedule`, { paused: true });
  await openBoard(page);
  await press(page, 'Report');
  const pause = 'Schedule paused on the page of the Mini App';
  // The pause is told in three places: on the card, in the details and in the form.
  await page.locator('article').getByTitle(pause).waitFor();
  await page.getByRole('definition').getByText(pause).waitFor();
  await press(page, 'Edit');
  // Both conditions must hold for one element, so the text has to be the label of the switch
  // itself.
  await page.getByLabel(pause).and(page.getByRole('switch')).waitFor();
});
