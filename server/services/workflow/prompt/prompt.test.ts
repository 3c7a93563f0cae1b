/*
 * Checks the prompts for steps and for whole jobs against a real database and real files in the
 * data directory. Helpers create a job with its steps, record an execution that holds the input
 * and context, and call the builder, which finds those values again through the execution id.
 * Library references are tested directly on a piece of text. Expected strings are often exact,
 * down to the blank lines, so a change in the wording of a prompt shows up here.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeAll, expect, test, vi } from 'vitest';
import { DATA_DIR, LIBRARIES_DIR } from '../../../config.ts';
import { initDb, queryRun } from '../../../models/db.ts';
import { createJob, getJob } from '../../../models/job.ts';
import { createExecution } from '../../../models/jobExecutions.ts';
import { createStep, getStepsForJob, updateStep } from '../../../models/jobSteps.ts';
import type { ExecutionContext } from '../../../shared/records/jobs.ts';
import { createPlandeck } from '../../../storage/plandecks/index.ts';
import type { AgentAdapter } from '../../adapters/frameworks/index.ts';
import { buildJobMessageContent } from './jobPrompt.ts';
import { injectLibraryReferences } from './libraryReferences.ts';
import { buildStepMessageContent } from './stepPrompt.ts';

beforeAll(() => {
  initDb();
  // The placeholder and the relative path are there to be replaced when a step reads this card.
  createPlandeck({ id: 'PD-001', name: 'Publish for {{site}}', agent: 'ann', description: './logo.png' });
});

/**
 * It has no adapter, so nothing can be summed up in the tests that use it as it is.
 */
const worker = { agentId: 'ann', adapterName: 'crewai' };

function newJob(steps: Partial<Parameters<typeof createStep>[0]>[], fields: object = {}) {
  const { id: jobId } = createJob({ title: 'Report', ...fields });
  // The order is stored from 0, while positions in prompts count from 1.
  for (const [stepOrder, step] of steps.entries()) {
    // Spread last, so a test can override the title or the order too.
    createStep({ jobId, title: `Step ${stepOrder + 1}`, stepOrder, ...step });
  }
  return getJob(jobId)!;
}

function promptOf(job: ReturnType<typeof newJob>, position: number, context: ExecutionContext | null = null) {
  // The context reaches the builder through this record, as the builder is given just the id. Each
  // call starts a new run of the same job.
  const { id: executionId } = createExecution(job.id, 'cats {{site}}', context);
  const steps = getStepsForJob(job.id);
  return buildStepMessageContent({ job, steps, position, executionId }, worker);
}

test('fills in what the run was started with, and the files of its app', async () => {
  const description = 'About {input} on {{site}}, {{unknown}} and {{none}}, with ./logo.png';
  const job = newJob([{ description }, { stepType: 'plandeck', plandeckId: 'PD-001' }]);
  const folder = join(DATA_DIR, 'app-data', job.id);
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'logo.png'), '');
  // In a plain replacement string `$&` would insert the matched text, so this value shows that
  // variables are put in literally. A null value counts as none, which leaves `{{none}}` as
  // written.
  const context = { vars: { site: 'the $& site', none: null } };

  const first = await promptOf(job, 1, context);
  const logo = join(folder, 'logo.png');
  expect(first).toMatch(/^请执行工作「Report」的第 1\/2 步\n\n\[App Workspace\]\n/);
  // The user's words go in after the variables, so the `{{site}}` within them is not filled in.
  expect(first).toContain(
    `步骤描述：About cats {{site}} on the $& site, {{unknown}} and {{none}}, with ${logo}\n\n---\n`,
  );
  const second = await promptOf(job, 2, context);
  // This step has no description that could hold `{input}`, so the user's words get a block of
  // their own.
  expect(second).toContain('\n[用户原始输入] cats {{site}}\n');
  expect(second).toContain('关联 Plandeck 模板：');
  expect(second).toContain('Publish for the $& site');
  expect(second).toContain(logo);
});

// A task shows the marker in the example of success, in that of an error and in the closing
// reminder: 3 times. A review adds one example each for passing and rejecting, which makes 5.
test.each([
  ['task', 1, 3],
  ['review', 2, 5],
])('tells the marker of a %s step as often as an agent needs it', async (_, position, times) => {
  const job = newJob([{}, { stepType: 'review' }, {}]);
  const prompt = await promptOf(job, position);
  expect(prompt.match(new RegExp(`\\[WORKFLOW job-${job.id} step-${position} execution-`, 'g'))).toHaveLength(
    times,
  );
});

test('only the last step is asked for the members that a program reads', async () => {
  const job = newJob([{}, {}]);
  const context = { outputFields: ['price', 'name'] };
  expect(await promptOf(job, 1, context)).not.toContain('【最终产出约定】');
  expect(await promptOf(job, 2, context)).toContain('必须包含这些顶层字段：`price`、`name`。');

  // A job without steps has no later step to leave this to, so its one prompt asks for the
  // members.
  const whole = newJob([], { description: 'All of it' });
  const { id } = createExecution(whole.id, null, context);
  const prompt = await buildJobMessageContent(whole, id, 'ann');
  expect(prompt).toMatch(/^请执行工作「Report」\n\n工作描述：All of it\n---\n\n【最终产出约定】/);
  expect(prompt).toContain(`[WORKFLOW job-${whole.id} execution-${id}]\nstatus: complete\n`);
});

test('refuses a prompt that its knowledge makes too large, and cuts nothing', async () => {
  const job = newJob([{}]);
  // A prompt may take 0.6 of the limit, at most 6,000 tokens here. Knowledge of 5,000 characters
  // leaves space for the rest of the prompt; 6,000 characters fill it before anything else is
  // counted.
  const budget = { contextLimit: 10_000, knowledgeTokens: 0, omittedCount: 0 };
  const knowledge = (size: number) => ({ promptBlock: '知'.repeat(size), budget });
  expect(await promptOf(job, 1, { knowledge: knowledge(5000) })).toContain(`\n---\n\n${'知'.repeat(5000)}\n`);
  await expect(promptOf(job, 1, { knowledge: knowledge(6000) })).rejects.toMatchObject({
    code: 'MAP_KNOWLEDGE_BUDGET_EXCEEDED',
  });
});

test('adds what the text refers to in libraries, once each', () => {
  mkdirSync(join(LIBRARIES_DIR, 'lib'), { recursive: true });
  writeFileSync(join(LIBRARIES_DIR, 'lib', 'README.md'), 'About cats');
  // Joining "." to the libraries folder would lead to this file, so its text must not turn up
  // below.
  writeFileSync(join(LIBRARIES_DIR, 'README.md'), 'Secret');
  // Written with spaces to show that the content is put on one line without them.
  writeFileSync(join(LIBRARIES_DIR, 'lib', 'content.json'), '{ "a": 1 }');
  queryRun(
    `INSERT INTO library_entries (id, library_id, extracted_path, content_summary) VALUES ('e1', 'lib', ?, 'One')`,
    [join(LIBRARIES_DIR, 'lib')],
  );
  // Seven references, of which the third repeats the first exactly, so six sections follow the
  // text.
  const text =
    '[[library:lib]] [[library: lib ]] [[library:lib]] [[library:lib|query: big cats]] [[library:lib|e1]] [[library:lib|e2]] [[library:.]]';
  const sections = injectLibraryReferences(text).split('\n\n---\n\n');
  // Cuts off everything up to the label, which also removes the title that stands before the first
  // section.
  expect(sections.map(section => section.replace(/^.*Reference: /s, ''))).toEqual([
    text,
    '[[library:lib]]\nType: library\n\nAbout cats',
    '[[library: lib ]]\nType: library\n\nAbout cats',
    '[[library:lib|query: big cats]]\nType: query\n\nPlease use the search_library tool to retrieve relevant entries from library "lib" with query: "big cats".',
    '[[library:lib|e1]]\nType: entry\n\n[Library Entry e1]\nSummary: One\nMetadata: {}\nContent: {"a":1}',
    '[[library:lib|e2]]\nType: entry_not_found\n\nEntry "e2" not found in library "lib". You may search for it using the search_library tool.',
    expect.stringMatching(
      /^\[\[library:\.\]\]\nType: library\n\n\[Library \. README not found\]\n\n\[Instruction\] /,
    ),
  ]);
  // An empty id resolves to nothing, and without sections the text comes back unchanged.
  expect(injectLibraryReferences('No [[library:]] here')).toBe('No [[library:]] here');
});

test('hands on what earlier steps have written, and sums up only the oldest that do not fit', async () => {
  const job = newJob([{}, {}, {}]);
  const write = (position: number, text: string) => {
    // Ends like a real reply, so that the marker has to be taken out before a later step reads it.
    const output = `${text}\n[WORKFLOW job-${job.id} step-${position}]\nstatus: complete\nmessage: Ready`;
    updateStep(getStepsForJob(job.id)[position - 1]!.id, { output });
  };
  const compact = vi.fn(async () => ({ success: true as const, summary: 'In short' }));
  // The cast is enough because compact() is the one method that is called here.
  const telling = { ...worker, adapter: { compact } as unknown as AgentAdapter };
  const promptWith = async (context: ExecutionContext | null) => {
    const { id: executionId } = createExecution(job.id, null, context);
    const steps = getStepsForJob(job.id);
    return buildStepMessageContent({ job, steps, position: 3, executionId }, telling);
  };

  // Long enough that both outputs fit without knowledge, but not beside the large block used
  // further down.
  write(1, `First ${'字'.repeat(3000)}`);
  write(2, `Second ${'字'.repeat(3000)}`);
  const [one, two] = [`## 第 1 步「Step 1」的输出\n\nFirst 字`, `## 第 2 步「Step 2」的输出\n\nSecond 字`];
  const whole = await promptWith(null);
  expect(whole).toContain(`**前序步骤产出摘要（供你参考）：**\n\n${one}`);
  expect(whole).toContain(`字\n\nReady\n\n---\n\n${two}`);
  // All three belong to the ending rules of this step; the markers in the earlier outputs are
  // gone.
  expect(whole.match(/\[WORKFLOW/g)).toHaveLength(3);
  expect(compact).not.toHaveBeenCalled();

  // Knowledge that the agent must have leaves room for one of the two.
  const budget = { contextLimit: 15_000, knowledgeTokens: 0, omittedCount: 0 };
  // The limit gives 15,000 × 0.6 = 9,000 tokens. Knowledge takes about 4,000, so less than 5,000
  // remain for two outputs of some 3,000 each. Counting from the newest, the second step fits and
  // the first does not.
  const short = await promptWith({ knowledge: { promptBlock: '知'.repeat(4000), budget } });
  expect(short).toContain(`**前序步骤产出摘要（供你参考）：**\n\nIn short\n\n---\n\n${two}`);
  // The model gets the first output alone, already without its marker.
  expect(compact).toHaveBeenCalledExactlyOnceWith('ann', expect.stringMatching(/^## 第 1 步.*Ready$/s));
});
