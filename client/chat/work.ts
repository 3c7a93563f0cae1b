import type { AppRecord } from '../../server/shared/records/apps.ts';
import { api } from '../shared/api/index.ts';
import { askToConfirm } from '../shared/dialogs/index.ts';
import { translate as t } from '../shared/i18n.ts';
import { useBoardStore } from '../shared/stores/board.ts';
import { useNavigation } from '../shared/stores/navigation.ts';
import type { ChatMessage, ChatSession } from './store/records.ts';
import { describeCloseout, describeWake } from './wakes.ts';

/** What a reply works for, when it doesn't answer somebody. */
export interface Work {
  kind: 'job' | 'trigger' | 'business';
  name: string;
  /** A job that the board doesn't show: it belongs to a mini app, by whose title users know it. */
  hiddenJob?: string;
}

export function findWork({ messages }: Pick<ChatSession, 'messages'>, reply: ChatMessage): Work | undefined {
  const { jobId, taskId } = reply;
  if (jobId) {
    const title = findJobTitle(reply);
    return title ? { kind: 'job', name: title } : { kind: 'job', name: jobId, hiddenJob: jobId };
  }
  const card = messages.findLast(message => taskId && message.taskId === taskId && message !== reply);
  if (card?.kind === 'node_closeout') return { kind: 'business', name: describeCloseout(card.text).place };
  if (card?.kind !== 'hook') return undefined;
  const { name, instruction } = describeWake(card.text);
  return name ? { kind: 'trigger', name } : { kind: 'business', name: instruction };
}

/** What the job is called for which an agent says something. */
export const findJobTitle = ({ jobId, jobTitle }: ChatMessage): string | undefined =>
  useBoardStore().jobs.find(({ id }) => id === jobId)?.title ?? jobTitle;

/** Opens a job on the board, by default at its steps: there the user answers what their agents have asked. */
export async function showJob(jobId: string, view: 'history' | 'timeline' = 'timeline'): Promise<void> {
  useBoardStore().pendingJobNavigation = { jobId, view };
  await useNavigation().openTab('job');
}

/** The user may have meant to stop the agent in the chat, and not what it does for somebody else. */
export async function mayStop({ kind, name, hiddenJob }: Work): Promise<boolean> {
  const app = hiddenJob && (await findApp(hiddenJob).catch(() => undefined));
  return askToConfirm({
    title: t(`chat.stop.${kind}`, { name: app ? app.title : name }),
    text: t('chat.stop.text'),
    confirm: t('chat.stop.confirm'),
    danger: true,
  });
}

async function findApp(jobId: string): Promise<AppRecord | undefined> {
  const { apps = [] } = await api.getApps();
  const lists = await Promise.all(apps.map(({ id }) => api.getAppWorkflows(id)));
  return apps.find((_, at) => lists[at]!.workflows.some(workflow => workflow.jobId === jobId));
}
