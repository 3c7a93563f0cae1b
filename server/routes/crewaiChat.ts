import type { Express } from 'express';
import { compactChat } from '../services/chat/compact.ts';
import { cancel, cancelAgent, send } from '../services/chat/queue.ts';
import { cancelByTaskId, runCrew } from '../services/crews/index.ts';
import { bare } from '../shared/agentId.ts';
import { asList, isSessionOf } from './input.ts';

/** Talks to the built-in agents and their crews directly: nothing is checked for length, stored or announced. */
export function setupCrewaiChatRoutes(app: Express): void {
  app.post('/api/crewai/chat', async (req, res) => {
    const { agentId, content, message, history, imagePaths, jobId = null } = req.body;
    if (!isSessionOf(req.body)) {
      res.status(400).json({ success: false, message: 'chatSessionId does not match agentId' });
      return;
    }
    const acceptance = await send(bare(agentId), {
      content: String(content || message || ''),
      history: asList(history),
      imagePaths: asList(imagePaths),
      jobId,
      turnKind: 'plain_chat',
      preempt: req.body.preempt !== false,
      chatSessionId: req.body.chatSessionId ?? null,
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
    const { userInput, chatSessionId } = req.body;
    if (chatSessionId && chatSessionId !== `crew-${id}`) {
      res.status(400).json({ success: false, message: 'chatSessionId does not match crew id' });
      return;
    }
    res.json(await runCrew(id, String(userInput || ''), { chatSessionId: chatSessionId || null }));
  });

  app.post('/api/crewai/compact', async (req, res) => {
    try {
      res.json({ success: true, summary: await compactChat(bare(req.body.agentId), req.body) });
    } catch (error) {
      const { code, message } = error as Error & { code?: string };
      res.status(code === 'AGENT_BUSY' ? 409 : 500).json({ success: false, message });
    }
  });
}
