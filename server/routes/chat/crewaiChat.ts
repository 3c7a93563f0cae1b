import type { Express } from 'express';
import { tellFailuresAs } from '../../middleware/errors.ts';
import { compactChat } from '../../services/chat/index.ts';
import { cancelByTaskId, runCrew } from '../../services/crews/index.ts';
import { cancel, cancelAgent, send } from '../../services/turns/index.ts';
import type { HistoryItem } from '../../shared/records/chat.ts';
import { Refusal } from '../../shared/refusal.ts';
import { bare, canNameAgent } from '../../shared/rules/agentId.ts';
import { contentText, expectShapes, isSessionOf } from '../input.ts';

/** Talks to the built-in agents and their crews directly: nothing is checked for length, stored or announced. */
export function setupCrewaiChatRoutes(app: Express): void {
  app.use('/api/crewai', tellFailuresAs('message'));

  app.post('/api/crewai/chat', async (req, res) => {
    const { content, message } = req.body;
    const agentId = bare(req.body.agentId);
    if (!canNameAgent(agentId)) throw new Refusal(400, 'Invalid agentId');
    if (!isSessionOf(req.body)) throw new Refusal(400, 'chatSessionId does not match agentId');
    const { history, imagePaths, jobId, chatSessionId } = expectShapes(req.body, {
      history: 'list',
      imagePaths: 'texts',
      jobId: 'text',
      chatSessionId: 'text',
    });
    const acceptance = await send(agentId, {
      content: contentText(content || message || ''),
      history: (history ?? []) as HistoryItem[],
      imagePaths: imagePaths ?? [],
      jobId,
      turnKind: 'plain_chat',
      preempt: req.body.preempt !== false,
      chatSessionId: chatSessionId ?? null,
    });
    res.json(acceptance);
  });

  app.post('/api/crewai/chat/cancel/:taskId', (req, res) => {
    const { taskId } = req.params;
    const answer = cancel(taskId);
    res.json(answer.success ? answer : cancelByTaskId(taskId));
  });

  app.post('/api/crewai/chat/cancel-agent/:agentId', (req, res) => {
    res.json(cancelAgent(bare(req.params.agentId)));
  });

  app.post('/api/crewai/crews/:id/run', async (req, res) => {
    const { id } = req.params;
    const { userInput, chatSessionId } = expectShapes(req.body, { userInput: 'text', chatSessionId: 'text' });
    if (chatSessionId && chatSessionId !== `crew-${id}`) {
      throw new Refusal(400, 'chatSessionId does not match crew id');
    }
    res.json(await runCrew(id, userInput ?? '', { chatSessionId: chatSessionId || null }));
  });

  app.post('/api/crewai/compact', async (req, res) => {
    const { text, history, contextResetAt } = expectShapes(req.body, {
      text: 'text',
      history: 'list',
      contextResetAt: 'text',
    });
    const messages = (history ?? []) as { role: string; content: string }[];
    // The user has cancelled it, or closed the page.
    const gone = new AbortController();
    res.on('close', () => gone.abort());
    const request = { text, history: messages, contextResetAt, signal: gone.signal };
    res.json({ success: true, summary: await compactChat(bare(req.body.agentId), request) });
  });
}
