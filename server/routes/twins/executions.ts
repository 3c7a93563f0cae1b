/*
 * Maps HTTP calls about the work in a team twin onto teamWork: listing, requesting, running,
 * cancelling, and assigning a capability to a member. The handlers unpack path and body and leave
 * the decisions to the service. What it throws goes through failingWith, which sets the status for
 * the route. A run can also fail by returning a result, so both run routes hand theirs to
 * answerRun.
 */
import type { Express, Response } from 'express';
import { teamWork } from '../../services/teamWork.ts';
import { expectShapes } from '../input.ts';
import { failingWith } from './failures.ts';

/**
 * The answer to a failure has a code member in any case, null if none is known.
 */
const writable = failingWith(400, { isCoded: true });

interface OfRequest {
  id: string;
  requestId: string;
}

/** What the members of a team ask each other to do, and who does it. */
export function setupExecutionRoutes(app: Express): void {
  app.get(
    '/api/team-twins/:id/executions',
    failingWith(404)<{ id: string }>((req, res) => {
      res.json({ success: true, ...teamWork.list(req.params.id) });
    }),
  );
  app.post(
    '/api/team-twins/:id/executions',
    writable<{ id: string }>(async (req, res) => {
      // A missing rowId reaches the service as an empty string, and the other members of the body
      // go along as options.
      const { rowId, ...options } = req.body;
      res.json({ success: true, ...(await teamWork.request(req.params.id, String(rowId ?? ''), options)) });
    }),
  );
  app.post(
    '/api/team-twins/:id/executions/run',
    writable<{ id: string }>(async (req, res) => {
      const { rowId, ...options } = req.body;
      answerRun(res, await teamWork.run(req.params.id, String(rowId ?? ''), options));
    }),
  );
  app.post(
    '/api/team-twins/:id/executions/:requestId/run',
    writable<OfRequest>(async (req, res) => {
      answerRun(res, await teamWork.runRequest(req.params.id, req.params.requestId));
    }),
  );
  // A throw becomes 409 here, and the result is sent as it is, without an added success member.
  app.post(
    '/api/team-twins/:id/executions/:requestId/cancel',
    failingWith(409, { isCoded: true })<OfRequest>(async (req, res) => {
      res.json(await teamWork.cancel(req.params.id, req.params.requestId));
    }),
  );
  app.put(
    '/api/team-twins/:id/responsibilities/:capabilityKey',
    writable<{ id: string; capabilityKey: string }>(async (req, res) => {
      const { memberId, instanceId } = expectShapes(req.body, { memberId: 'text', instanceId: 'text' });
      const { id, capabilityKey } = req.params;
      const sent = await teamWork.assign(id, capabilityKey, memberId ?? '', instanceId ?? '');
      res.json({ success: true, ...sent });
    }),
  );
}

/** What waits for the company isn't refused. */
function answerRun(res: Response, result: { success: boolean; syncStatus?: string }): void {
  // So success: false with syncStatus 'pending' is answered with 200, but with 'conflict' or no
  // syncStatus with 409.
  res.status(result.success || result.syncStatus === 'pending' ? 200 : 409).json(result);
}
