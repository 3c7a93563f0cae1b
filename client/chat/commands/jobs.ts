/*
 * Starts a job from the chat, or asks the agent to change one. Both commands take the job's id
 * from the second word of the input and the request from what follows. Starting goes straight
 * through the board store, while changing only builds a prompt from the job and its steps and
 * leaves the work to the agent's tools.
 */
import type { Job, StepSummary } from '../../../server/shared/records/jobs.ts';
import { MAX_MESSAGE_LENGTH } from '../../../server/shared/rules/messages/chatMessage.ts';
import { api } from '../../shared/api/index.ts';
import { openDialog } from '../../shared/dialogs/index.ts';
import PickerModal from '../../shared/dialogs/PickerModal.vue';
import { translate as t } from '../../shared/i18n.ts';
import { useBoardStore } from '../../shared/stores/board.ts';
import { useToast } from '../../shared/toast.ts';
import { useChatStore } from '../store/index.ts';
import { type Command, type CommandUse, idAndRequest } from './command.ts';

/** Starts a job, with what it should work on. */
export const jobrun: Command = {
  key: 'jobrun',
  texts: 'jobrun',
  offersChoice: true,
  run: async use => {
    const board = useBoardStore();
    // Right after a reload.
    if (!board.areJobsRead) await board.fetchJobs();
    const { jobs } = board;
    const { id, request } = idAndRequest(use.input);
    // Comes first, so that even an input with an id gets this answer when there are no jobs.
    if (jobs.length === 0) useToast().toast.info(t('chat.slash.noRunnableJobs'));
    else if (id) await start(use, id, request);
    else {
      const items = jobs.map(({ id, title, description }) => ({ id, name: title, description }));
      const job = await openDialog(PickerModal, { title: t('chat.picker.selectJob'), items });
      // Picking a job doesn't start it yet: the input is completed up to the id, with a space
      // behind it, and the user may add a request before sending.
      if (job) use.write(`/jobrun ${job.id} `);
    }
  },
};

async function start({ session }: CommandUse, jobId: string, input: string): Promise<void> {
  const { jobs, startWorkflow } = useBoardStore();
  // Without a request the store is given null, not an empty string.
  const run = () => startWorkflow(jobId, input || null);
  // In a crew the request is also said in the conversation, and `sayInCrew` is handed the start as
  // a callback. Without a request there is nothing to say, so the job starts directly.
  await (session.type === 'crew' && input ? useChatStore().sayInCrew(session, input, run) : run());
  const name = jobs.find(({ id }) => id === jobId)?.title ?? jobId;
  useToast().toast.success(t(`chat.slash.${input ? 'jobReused' : 'jobStarted'}`, { name }));
}

/** The agent changes a job as the user wishes. */
export const jobmodify: Command = {
  key: 'jobmodify',
  texts: 'jobmodify',
  run: async ({ session, input, ask }) => {
    const { id, request } = idAndRequest(input);
    if (!id) {
      useToast().toast.info(t('chat.slash.jobmodifyUsage'));
      return;
    }
    const job = useBoardStore().jobs.find(job => job.id === id);
    // A failed read doesn't stop the command; the prompt then says that the steps could not be
    // had.
    const steps = await api.getJobSteps(id).then(
      answer => answer.steps,
      () => undefined,
    );
    const promptWith = (steps: string) => changePrompt({ id, request, job, steps, agentId: session.agentId });
    const whole = promptWith(steps ? JSON.stringify(steps.map(describe), null, 2) : UNKNOWN);
    // The whole prompt is measured, not the steps alone. When it is too long, the steps give way
    // to a hint to read them with a tool.
    return ask(whole.length > MAX_MESSAGE_LENGTH ? promptWith(READ_YOURSELF) : whole);
  },
};

const UNKNOWN = '（无法获取）';
const READ_YOURSELF = '（步骤较多，请先调用 get_job_steps 工具读取）';

/** Without what the step has written, and how it went. */
const describe = ({
  id,
  stepOrder,
  stepType,
  title,
  description,
  agent,
  plandeckId,
  ...step
}: StepSummary) => ({
  id,
  stepOrder,
  stepType,
  title,
  description,
  agent,
  ...(plandeckId && { plandeckId }),
  ...(step.transitions && { transitions: step.transitions }),
});

interface Change {
  id: string;
  request: string;
  job?: Job;
  steps: string;
  agentId: string;
}

/**
 * A job that the board doesn't hold leaves its title and description marked as unknown, but the id
 * is still named.
 */
const changePrompt = ({ id, request, job, steps, agentId }: Change): string =>
  `请帮我修改工作 [${id}]，修改需求：${request}

现有工作信息：
${job ? `标题：${job.title}\n描述：${job.description ?? ''}` : UNKNOWN}

现有步骤：
${steps}

请调用 update_job 或 update_job_steps 工具完成修改，只传入需要修改的字段；增加、删除或修改步骤时使用 update_job_steps。

当前绑定的 Agent: ${agentId}`;
