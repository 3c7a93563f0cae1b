import { openDialog } from '../../shared/dialogs/index.ts';
import { showError } from '../../shared/errors.ts';
import { translate as t } from '../../shared/i18n.ts';
import { useBoardStore } from '../../shared/stores/board.ts';
import { useToast } from '../../shared/toast.ts';
import { useChatStore } from '../store/index.ts';
import type { ChatMessage, ChatSession } from '../store/records.ts';
import PlanConfirmationModal from './PlanConfirmationModal.vue';
import PlandeckProposalModal from './PlandeckProposalModal.vue';
import type { Plan } from './plan.ts';

/** Lets the user turn a plan into a job, which the conversation then leads to. */
export async function offerPlan(session: ChatSession, plan: Plan): Promise<void> {
  const job = await openDialog(PlanConfirmationModal, { plan, session });
  if (!job) return;
  const { jobId, title, stepCount } = job;
  await useChatStore().addNote(session, { type: 'job-started', jobId, title, stepCount });
  void start(jobId, title);
}

async function start(jobId: string, title: string): Promise<void> {
  try {
    await useBoardStore().startWorkflow(jobId);
    useToast().toast.success(t('chat.plan.createdAndStarted', { title }));
  } catch (error) {
    showError(error);
  }
}

/** Lets the user make a card of a reply, or change the one that they have asked to be changed. */
export async function offerCard(session: ChatSession, reply: ChatMessage): Promise<void> {
  const question = session.messages.findLast(
    ({ sender, taskId }) => sender === 'user' && taskId && taskId === reply.taskId,
  );
  const [, targetId] = /^\/ec-modify\s+(\S+)/.exec(question?.text ?? '') ?? [];
  const agentId = session.agentId || (reply.agentId ?? '');
  await openDialog(PlandeckProposalModal, { text: reply.text, agentId, targetId });
}
