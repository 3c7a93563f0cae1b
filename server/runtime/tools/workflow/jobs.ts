/*
 * Lets an agent list, plan, change, run and delete jobs, by turning tool calls into requests to
 * the backend and its replies into short texts. Steps and changes that a model wrote pass through
 * readSteps or readJobChanges first, so what these refuse is never sent. Creating and starting
 * share one route, told apart by the fields that go with it. Replacing steps takes the most care:
 * the plan is matched with the stored steps, written one by one, and only then is the rest
 * deleted. Nothing is remembered between calls.
 */
import { apiCall } from '../apiCall.ts';
import { answer, parameters, TEXT, type ToolFamily, textOf } from '../definition.ts';
import { anyJsonOf } from '../jsonArguments.ts';
import { JOB_CHANGES, readJobChanges } from './jobChanges.ts';
import { type Item, keepWays, listIn, readSteps, recogniseSteps, waysBeside } from './steps.ts';

/**
 * Sent as the input of a run when the model gives none or an empty one.
 */
const DEFAULT_INPUT = '开始执行';

/**
 * Read by the model, not by code. Positions count from 1 here, as in nameByPosition and
 * waysBeside, while stepOrder counts from 0.
 */
const STEPS =
  'JSON array of steps {title, description, agentId, stepType: task | plandeck | review, plandeckId, transitions}. A review leads to the steps beside it, or where transitions say by position: {"pass": "3", "fail": "1"}. A step that executes a Plandeck MUST have stepType "plandeck" with plandeckId (from list_agent_plandecks) and agentId; a task step that only mentions a card does not load it. The agents of the steps see nothing of this chat: write full paths, links and every detail into the descriptions.';

export const jobTools: ToolFamily = () => ({
  list_jobs: {
    description: 'List all existing jobs (work items) that can serve as workflow templates.',
    parameters: parameters({}),
    execute: () =>
      answer('Failed to list jobs', async () => {
        // A reply without a list of jobs reads as an empty one.
        const jobs = listIn(await apiCall('GET', '/api/crewai/jobs'), 'jobs');
        if (jobs.length === 0) return 'No existing jobs found.';
        const lines = jobs.map(
          ({ id, title, status, agentId }) => `- ${id}: ${title} (status: ${status}, agent: ${agentId})`,
        );
        return ['Existing jobs (can be reused as workflow templates):', ...lines].join('\n');
      }),
  },

  get_job_steps: {
    description: 'Get the steps of a specific job by job ID.',
    parameters: parameters({ job_id: TEXT }),
    // An unknown job is an error here, not an empty list. The steps come with their ids, which
    // update_job_steps needs back to tell old steps from new.
    execute: ({ job_id }) =>
      answer('Failed to get job steps', async () =>
        JSON.stringify({ steps: await stepsOf(job_id) }, null, 2),
      ),
  },

  create_job: {
    description: `Create a job with workflow steps WITHOUT starting it. Call run_job with the returned ID only when execution was requested. stepType defaults to task, for free-form instructions.`,
    parameters: parameters({
      user_input: { ...TEXT, description: '需求原文，工作的标题和描述由此而来' },
      steps_json: {
        ...TEXT,
        description: STEPS,
      },
    }),
    // Jobs have a title everywhere else, and a refusal would have all steps written again.
    alsoTakes: ['source_job_id', 'title'],
    execute: (args, { toolMeta }) =>
      answer('Failed to create job', async () => {
        // Refused with a reason of its own, since a job made here is never started; run_job sends
        // such an id.
        if (args.source_job_id) {
          throw new Error('source_job_id starts an existing Job; use run_job instead.');
        }
        // Without steps an empty list is sent, and the refusal comes from the request. What is no
        // list skips readSteps and goes on as it is.
        const planned = anyJsonOf(args, 'steps_json') ?? [];
        const steps = Array.isArray(planned) ? await readSteps(planned) : planned;
        const { jobId, stepsCount } = await apiCall('POST', '/api/crewai/jobs/auto', {
          crewId: toolMeta?.crewId ?? '',
          userInput: textOf(args.user_input),
          steps,
          autoStart: false,
        });
        // The job exists by now, with a title taken from the input; this replaces it.
        if (args.title) await apiCall('PATCH', jobPath(jobId), { title: textOf(args.title) });
        return `Job ${jobId} created with ${stepsCount} steps (not started). Call run_job with job_id="${jobId}" when execution is requested.`;
      }),
  },

  update_job: {
    description: 'Update a job by ID (title, description, etc.). updates_json is a JSON object string.',
    parameters: parameters({ job_id: TEXT, updates_json: { ...TEXT, description: JOB_CHANGES } }),
    execute: args =>
      answer('Failed to update job', async () => {
        // Throws on the first thing it doesn't accept, so either all changes are sent in one
        // request or none.
        const changes = await readJobChanges(anyJsonOf(args, 'updates_json'));
        await apiCall('PATCH', jobPath(args.job_id), changes);
        return `Job ${args.job_id} updated.`;
      }),
  },

  delete_job: {
    description: 'Delete a job by ID.',
    parameters: parameters({ job_id: TEXT }),
    execute: ({ job_id }) =>
      answer('Failed to delete job', async () => {
        await apiCall('DELETE', jobPath(job_id));
        return `Job ${job_id} deleted.`;
      }),
  },

  run_job: {
    description:
      'Start or rerun an existing job: all its steps run in order, from the first. To go on with a run that was stopped or has failed, ask the user to press "Retry" on its step. After create_job or update_job_steps only when execution was requested. Fails loudly if the job is already running or has no steps.',
    parameters: parameters(
      { job_id: TEXT },
      { user_input: { ...TEXT, description: '本次执行的输入，填入步骤描述中的 {input} 占位符' } },
    ),
    execute: ({ job_id, user_input }, { toolMeta }) =>
      answer('Failed to run job', async () => {
        // The route of create_job, but with sourceJobId in place of steps and without autoStart:
        // false, so the stored steps run.
        const { stepsCount } = await apiCall('POST', '/api/crewai/jobs/auto', {
          crewId: toolMeta?.crewId ?? '',
          userInput: textOf(user_input) || DEFAULT_INPUT,
          sourceJobId: textOf(job_id),
        });
        return `Job ${job_id} started (${stepsCount} steps).`;
      }),
  },

  update_job_steps: {
    description: `Replace the steps of a job that is not running. Steps with existing id are updated, new ones created, omitted existing ones deleted.`,
    parameters: parameters({
      job_id: TEXT,
      steps_json: {
        ...TEXT,
        description:
          'Steps as in create_job. Keep the id of every existing step that stays, and all its other fields: what is left out is cleared.',
      },
    }),
    execute: args =>
      answer('Failed to update job steps', async () => {
        const steps = anyJsonOf(args, 'steps_json');
        // A missing list must not pass for an empty one, because replaceSteps would then delete
        // every step.
        if (steps === undefined) {
          throw new Error('steps_json is missing, so the steps stay as they are; [] deletes them all');
        }
        if (!Array.isArray(steps)) throw new Error('steps must be a JSON array');
        // The plan is read completely before replaceSteps begins, so an unknown agent or card
        // leaves the stored steps untouched.
        await replaceSteps(args.job_id, await readSteps(steps));
        return `Job ${args.job_id} workflow updated successfully.`;
      }),
  },
});

// False for a missing or empty jobId.
jobTools.isNeeded = ({ jobId }) => Boolean(jobId);

/** What is left out goes last: until then a failure loses nothing. */
async function replaceSteps(jobId: unknown, planned: Item[]): Promise<void> {
  const path = stepsPath(jobId);
  // Read before anything is written: stored ways out count positions in this old list, and the
  // deletion at the end goes by it. An unknown job ends here.
  const current = await stepsOf(jobId);
  // Gives steps with numbers or node names for ids the stored id they mean. An id that still
  // matches nothing makes a new step.
  const steps = recogniseSteps(planned, current);
  // One at a time, in the order of the list; the first failure ends the loop and keeps the
  // deletion below from being reached.
  for (const [stepOrder, step] of steps.entries()) {
    const known = current.find(({ id }) => id === step.id);
    // A review that had ways keeps its targets when the list moves: with {"fail":"2"} and step 2
    // now first, it gets {"fail":"1"}. Otherwise the plan decides, and a review that says nothing
    // leads to its neighbours: the last of three gets {"fail":"2"}. Steps of other types get none.
    const transitions = known?.transitions
      ? keepWays(known.transitions, step.transitions, current, steps)
      : (step.transitions ?? waysBeside(stepOrder, steps));
    const payload = stepPayload({ ...step, transitions }, stepOrder);
    await (known ? apiCall('PATCH', stepPath(step.id), payload) : apiCall('POST', path, payload));
  }
  // Ids of steps just created aren't in here, but nor are they in current, so they can't be
  // deleted.
  const kept = steps.map(({ id }) => id);
  for (const { id } of current.filter(({ id }) => !kept.includes(id))) await apiCall('DELETE', stepPath(id));
}

/** Every member is there, so that what the model leaves out is cleared. */
function stepPayload(
  { title, description, agentId, plandeckId, stepType, transitions }: Item,
  order: number,
) {
  // What is missing is sent as empty text, and a missing type as task. Ways out travel as JSON
  // text, so an object is turned into it and a text goes unchanged.
  return {
    title: textOf(title),
    description: textOf(description),
    agent: textOf(agentId),
    plandeckId: textOf(plandeckId),
    stepType: textOf(stepType) || 'task',
    stepOrder: order,
    ...(transitions
      ? { transitions: typeof transitions === 'string' ? transitions : JSON.stringify(transitions) }
      : {}),
  };
}

async function stepsOf(jobId: unknown): Promise<Item[]> {
  // The list of jobs is asked for only when no steps come back, which may mean an empty job or
  // none at all.
  const steps = listIn(await apiCall('GET', stepsPath(jobId)), 'steps');
  // Where there is no such job, it would seem to have none.
  const jobs = steps.length > 0 ? [] : listIn(await apiCall('GET', '/api/crewai/jobs'), 'jobs');
  if (steps.length > 0 || jobs.some(({ id }) => id === textOf(jobId))) return steps;
  throw new Error(`Job not found: ${jobId}`);
}

/**
 * Encoding keeps an id within one segment of the path: "../x" becomes "..%2Fx" and can't lead to
 * another route.
 */
const jobPath = (jobId: unknown): string => `/api/crewai/jobs/${encodeURIComponent(String(jobId))}`;
const stepsPath = (jobId: unknown): string => `${jobPath(jobId)}/steps`;
/**
 * A step is addressed by its own id alone, without its job.
 */
const stepPath = (stepId: unknown): string => `/api/crewai/job-steps/${encodeURIComponent(String(stepId))}`;
