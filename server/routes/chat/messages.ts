import type { Express } from 'express';
import { tellFailuresAs } from '../../middleware/errors.ts';
import { listClearings, listLatestMessages } from '../../models/latestMessages.ts';
import {
  findLatestByTaskId,
  isDropped,
  listAgentChat,
  listAgentMessages,
  listAllMessages,
  listCrewMessages,
  listSystemMessages,
} from '../../models/messageLog.ts';
import { activeAdapters } from '../../services/adapters/activeAdapters.ts';
import { findRecipient, keepMessage, type Recipient, sendUserMessage } from '../../services/chat/index.ts';
import { currentTask } from '../../services/crews/index.ts';
import { runningRepliesOf } from '../../services/turns/index.ts';
import type { HistoryItem, LatestMessages, SendMessageBody } from '../../shared/records/chat.ts';
import { Refusal } from '../../shared/refusal.ts';
import { bare, canNameAgent } from '../../shared/rules/agentId.ts';
import { validateMessageSend } from '../../validation.ts';
import { contentText, countOf, expectShapes, isSessionOf } from '../input.ts';

const HISTORY_LENGTH = 50;

const MESSAGE = {
  agentId: 'text',
  type: 'text',
  history: 'objects',
  imagePaths: 'texts',
  chatSessionId: 'text',
  contextResetAt: 'text',
  jobId: 'text',
  executionId: 'text',
  nodeId: 'text',
} as const;

/** What the user says to an agent, and what was said before. */
export function setupMessagesRoutes(app: Express): void {
  app.use(['/api/message', '/api/messages'], tellFailuresAs('error'));

  app.post('/api/message/send', async (req, res) => {
    const content = req.body.content || req.body.message || undefined;
    const { valid, errors } = validateMessageSend({ ...req.body, content });
    if (!valid) throw new Refusal(400, 'Invalid request', { details: { details: errors } });
    const { agentId = '', type, history, imagePaths, ...body } = expectShapes(req.body, MESSAGE);
    const recipient = findRecipient(agentId!);
    refuseStranger(recipient, req.body);
    const message = {
      ...body,
      agentId: agentId!,
      content: content as string,
      type: type ?? undefined,
      history: (history ?? []) as unknown as HistoryItem[],
      imagePaths: imagePaths ?? [],
      shown: readShown(req.body),
    };
    res.json(await sendUserMessage(recipient, message));
  });

  app.post('/api/messages', (req, res) => {
    const { from, to, type, content } = expectShapes(req.body, { from: 'text', to: 'text', type: 'text' });
    keepMessage({
      type: type || 'chat',
      from: from || 'dashboard',
      to: to || 'dashboard',
      content: contentText(content),
      details: readShown(req.body),
    });
    res.json({ success: true });
  });

  app.get('/api/messages/history', (req, res) => {
    const { type, crewId, agentId } = req.query;
    const limit = countOf(req.query.limit, HISTORY_LENGTH);
    const newest =
      type === 'system'
        ? listSystemMessages(limit)
        : crewId
          ? listCrewMessages(String(crewId), limit)
          : agentId
            ? listChat(bare(agentId), limit)
            : listAllMessages(limit);
    const running = crewId
      ? runningRepliesOf({ crewId: String(crewId) })
      : runningRepliesOf({ agentId: bare(agentId) });
    const taskId = crewId && currentTask(String(crewId));
    res.json({
      messages: newest.reverse(),
      ...(running.length > 0 && { running }),
      ...(taskId && { taskId }),
    });
  });

  app.get('/api/messages/latest', (_req, res) => {
    const answer: LatestMessages = { latest: listLatestMessages(), cleared: listClearings() };
    res.json(answer);
  });

  app.get('/api/messages/by-task/:taskId', ({ params: { taskId } }, res) => {
    const message = findLatestByTaskId(taskId);
    res.json({ message, ...(!message && isDropped(taskId) && { dropped: true }) });
  });
}

/** The system says nothing but notices, which are left out of the chats of agents. */
const listChat = (agentId: string, limit: number) =>
  (agentId === 'system' ? listAgentMessages : listAgentChat)(agentId, limit);

/** What the page shows of a message, and shows again after a reload. */
function readShown(body: Record<string, unknown>): SendMessageBody['shown'] {
  const { shown } = expectShapes(body, { shown: 'object' });
  if (!shown) return {};
  const { text, quote, attachments, startedAt, taskId } = expectShapes(shown, {
    text: 'text',
    startedAt: 'text',
    taskId: 'text',
    quote: 'object',
    attachments: 'objects',
  });
  return {
    ...(text && { text }),
    ...(startedAt && { startedAt }),
    ...(taskId && { taskId }),
    ...(quote && { quote: { senderName: String(quote.senderName), text: String(quote.text) } }),
    ...(attachments?.length && {
      attachments: attachments.map(({ path, name, isImage }) => ({
        path: String(path),
        name: String(name),
        isImage: isImage === true,
      })),
    }),
  };
}

/** A message needs an agent that is there, and speaks in the chat that belongs to it. */
function refuseStranger({ adapterName, agentId, isBuiltIn }: Recipient, body: Record<string, unknown>): void {
  const refusal = (text: string) => new Refusal(400, text, { form: 'only-error' });
  if (!canNameAgent(agentId)) throw refusal('Invalid agentId');
  if (isBuiltIn && !isSessionOf(body)) throw refusal('chatSessionId does not match agentId');
  if (!isBuiltIn && !activeAdapters.has(adapterName)) throw refusal(`Adapter not found: ${adapterName}`);
}
