/*
 * Passes the user's messages on to agents, and writes and reads the message log. A message to an
 * agent must pass validation, the lookup of its recipient and the checks for that kind of
 * recipient before `sendUserMessage` gets it. A failed check answers with 400 and ends the
 * handler, while an error in sending or logging becomes a 500 with its message.
 */
import type { Express, Response } from 'express';
import {
  addMessage,
  findLatestByTaskId,
  listAgentMessages,
  listAllMessages,
  listCrewMessages,
  listSystemMessages,
} from '../models/messageLog.ts';
import { activeAdapters } from '../services/adapters/wiring.ts';
import { findRecipient, sendUserMessage } from '../services/chat/sendUserMessage.ts';
import { bare, canNameAgent } from '../shared/rules/agentId.ts';
import { validateMessageSend } from '../validation.ts';
import { asList, asText, contentText, countOf, isSessionOf } from './input.ts';

const HISTORY_LENGTH = 50;

/** What the user says to an agent, and what was said before. */
export function setupMessagesRoutes(app: Express): void {
  app.post('/api/message/send', async (req, res) => {
    // The text may come as `content` or as `message`. If both are empty it becomes undefined, so
    // validation sees it as missing.
    const body = { ...req.body, content: req.body.content || req.body.message || undefined };
    const { valid, errors } = validateMessageSend(body);
    if (!valid) {
      res.status(400).json({ success: false, error: 'Invalid request', details: errors });
      return;
    }
    const recipient = findRecipient(String(body.agentId));
    const { adapterName, agentId, isBuiltIn } = recipient;
    if (!canNameAgent(agentId)) return refuse(res, 'Invalid agentId');
    // Built-in agents need a session that fits the agent; the others need an active adapter
    // instead.
    if (isBuiltIn && !isSessionOf(body)) return refuse(res, 'chatSessionId does not match agentId');
    if (!isBuiltIn && !activeAdapters.has(adapterName)) {
      return refuse(res, `Adapter not found: ${adapterName}`);
    }
    // The spread comes first so that the converted fields replace the raw ones.
    const message = {
      ...body,
      type: asText(body.type),
      history: asList(body.history),
      imagePaths: asList(body.imagePaths),
      contextResetAt: asText(body.contextResetAt),
      jobId: asText(body.jobId),
    };
    try {
      res.json(await sendUserMessage(recipient, message));
    } catch (error) {
      res.status(500).json({ success: false, error: (error as Error).message });
    }
  });

  app.post('/api/messages', (req, res) => {
    const { from, to, content, type } = req.body;
    try {
      addMessage({
        type: type || 'chat',
        from: from || 'dashboard',
        to: to || 'dashboard',
        content: contentText(content),
      });
      res.json({ success: true });
    } catch (error) {
      res.status(500).json({ success: false, error: (error as Error).message });
    }
  });

  app.get('/api/messages/history', (req, res) => {
    const { type, crewId, agentId } = req.query;
    const limit = countOf(req.query.limit, HISTORY_LENGTH);
    // The first match decides: system messages, then the crew, then the agent, so an `agentId`
    // beside a `crewId` is ignored.
    const newest =
      type === 'system'
        ? listSystemMessages(limit)
        : crewId
          ? listCrewMessages(String(crewId), limit)
          : agentId
            ? listAgentMessages(bare(agentId), limit)
            : listAllMessages(limit);
    // Turns the list round in place, so the entry that the log gave last comes first.
    res.json({ messages: newest.reverse() });
  });

  app.get('/api/messages/by-task/:taskId', (req, res) => {
    res.json({ message: findLatestByTaskId(req.params.taskId) });
  });
}

function refuse(res: Response, error: string): void {
  res.status(400).json({ success: false, error });
}
