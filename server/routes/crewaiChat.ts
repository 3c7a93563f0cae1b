import type { Express, Response } from 'express';
import { compactChat } from '../services/chat/compact.ts';
import { cancel, cancelAgent, send } from '../services/chat/index.ts';
import { cancelByTaskId, runCrew } from '../services/crews/index.ts';
import { bare, canNameAgent } from '../shared/rules/agentId.ts';
import { asList, asText, contentText, isSessionOf } from './input.ts';

/** Talks to the built-in agents and their crews directly: nothing is checked for length, stored or announced. */
export function setupCrewaiChatRoutes(app: Express): void {
  app.post('/api/crewai/chat', async (req, res) => {
    const { content, message, history, imagePaths, jobId } = req.body;
    const agentId = bare(req.body.agentId);
    if (!canNameAgent(agentId)) return refuse(res, 'Invalid agentId');
    if (!isSessionOf(req.body)) return refuse(res, 'chatSessionId does not match agentId');
    const acceptance = await send(agentId, {
      content: contentText(content || message || ''),
      history: asList(history),
      imagePaths: asList(imagePaths),
      jobId: asText(jobId),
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
      return refuse(res, 'chatSessionId does not match crew id');
    }
    res.json(await runCrew(id, String(userInput || ''), { chatSessionId: chatSessionId || null }));
  });

  app.post('/api/crewai/compact', async (req, res) => {
    try {
      const request = { ...req.body, history: asList(req.body.history) };
      res.json({ success: true, summary: await compactChat(bare(req.body.agentId), request) });
    } catch (error) {
      const { code, message } = error as Error & { code?: string };
      res.status(code === 'AGENT_BUSY' ? 409 : 500).json({ success: false, message });
    }
  });
}

function refuse(res: Response, message: string): void {
  res.status(400).json({ success: false, message });
}
