/*
 * Takes progress reports over a single POST route. A report is checked, its data is brought into
 * the form of an object, and it is relayed; progress of a library is broadcast as an event of its
 * own besides. Settling the end of a turn starts after the answer, so its failure is only logged.
 */
import type { Express } from 'express';
import { broadcast } from '../../events/sse.ts';
import { relayProgress, settleEnd } from '../../services/turns/index.ts';
import { isRecord } from '../../shared/isRecord.ts';
import type { AgentProgressEvent } from '../../shared/records/chat.ts';
import { Refusal } from '../../shared/refusal.ts';
import { expectShapes } from '../input.ts';

export const PROGRESS_PATH = '/api/agent/progress';
const LIBRARY_PROGRESS = 'library_index_progress';

/** Where turns, crews and the indexing of libraries report what they do. */
export function setupProgressRoute(app: Express): void {
  app.post(PROGRESS_PATH, (req, res) => {
    refuseAnonymous(req.body);
    expectShapes(req.body, { taskId: 'text', jobId: 'text' });
    // Text, a missing value or the like becomes an empty object, so later steps can read fields
    // from it.
    const data = isRecord(req.body.data) ? req.body.data : {};
    const event = { ...req.body, data } as AgentProgressEvent;
    relayProgress(event);
    // Fields may stand in the body or in its data; where both have one, data wins.
    if (req.body.type === LIBRARY_PROGRESS) relayLibraryProgress({ ...req.body, ...data });
    res.json({ success: true });
    // Whoever reports waits for the answer, and not for what follows from the report.
    settleEnd(event).catch(error => console.error('[AgentProgress] Failed to persist message:', error));
  });
}

function refuseAnonymous({ type, agentId }: Record<string, unknown>): void {
  if (!type || typeof type !== 'string') throw new Refusal(400, 'Missing type');
  // Indexing a library belongs to no agent, so it may leave the id out.
  if (!agentId && type !== LIBRARY_PROGRESS) throw new Refusal(400, 'Missing agentId or type');
}

function relayLibraryProgress({ libraryId, percent, message }: Record<string, unknown>): void {
  const timestamp = new Date().toISOString();
  broadcast('library_auto_index_progress', { libraryId, percent, message, timestamp });
}
