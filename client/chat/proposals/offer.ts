import { api } from '../../shared/api/index.ts';
import { openDialog } from '../../shared/dialogs/index.ts';
import { showError } from '../../shared/errors.ts';
import { translate as t } from '../../shared/i18n.ts';
import { useBoardStore } from '../../shared/stores/board.ts';
import { useToast } from '../../shared/toast.ts';
import { useChatStore } from '../store/index.ts';
import type { ChatMessage, ChatSession } from '../store/records.ts';
import { readCardProposal } from './card.ts';
import PlanConfirmationModal from './PlanConfirmationModal.vue';
import PlandeckProposalModal from './PlandeckProposalModal.vue';
import type { Plan } from './plan.ts';
import type { CardTarget } from './saveCard.ts';

/** Lets the user turn a plan into a job, which the conversation then leads to. */
export async function offerPlan(session: ChatSession, plan: Plan): Promise<void> {
  const job = await openDialog(PlanConfirmationModal, { plan, session });
  if (!job) return;
  const { jobId, title, stepCount } = job;
  const offered = plan.title;
  await useChatStore().addNote(session, { type: 'job-started', jobId, title, stepCount, offered });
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
  const target = await readTarget(cardAskedFor(session, reply));
  const agentId = session.agentId || (reply.agentId ?? '');
  const name = await openDialog(PlandeckProposalModal, { text: reply.text, agentId, target });
  if (!name) return;
  const offered = readCardProposal(reply.text).name;
  await useChatStore().addNote(session, { type: 'card-saved', name, isNew: !target, offered });
}

/** The agent may have asked something back before it proposes the change. */
function cardAskedFor({ messages }: ChatSession, reply: ChatMessage): string | undefined {
  const before = messages.slice(0, messages.indexOf(reply));
  const asked = before.findLast(
    ({ sender, text, offered }) =>
      offered !== undefined || (sender === 'user' && /^\/ec(-modify)?\s/.test(text)),
  );
  return /^\/ec-modify\s+(\S+)/.exec(asked?.text ?? '')?.[1];
}

/** One that was deleted since can only be made anew. */
async function readTarget(id?: string): Promise<CardTarget | undefined> {
  if (!id) return undefined;
  try {
    const [card, { markdown = '' }] = await Promise.all([api.getPlandeck(id), api.getPlandeckMd(id)]);
    return { ...card, markdown };
  } catch {
    return undefined;
  }
}
