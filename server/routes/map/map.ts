/*
 * Serves the business map under `/api/map`. A route checks the shape of its input, refuses what
 * lacks a required field, and leaves the work to the map's services and models.
 * `keepTeamStructure` is registered ahead of the routes, and as Express runs handlers in the order
 * of registration, a change to the structure of a shared business is stopped before it reaches
 * one. Refusals are thrown, not sent, so that error handling outside the routes can word the
 * answer.
 */
import type { Express, RequestHandler } from 'express';
import { tellFailuresAs } from '../../middleware/errors.ts';
import { listBusinessKnowledge, listDataRefs, listNodeKnowledge } from '../../models/map/knowledge.ts';
import { businessOfNode } from '../../models/map/nodes.ts';
import * as map from '../../services/map/index.ts';
import { Refusal } from '../../shared/refusal.ts';
import { namesTeamStructure } from '../../shared/rules/tables/teamId.ts';
import { sendStoredFile } from '../files/storedFile.ts';
import { expectShapes } from '../input.ts';

const DESCRIBED = { name: 'text', description: 'text' } as const;

/** The business map: what there is, what goes on at its nodes, and every change that the user makes to it. */
export function setupMapRoutes(app: Express): void {
  app.use('/api/map', tellFailuresAs('error'), keepTeamStructure);

  app.get('/api/map', (_req, res) => {
    res.json({ success: true, ...map.readTree() });
  });
  app.get('/api/map/overview', (_req, res) => {
    res.json({ success: true, nodes: map.computeOverview() });
  });

  app.post('/api/map/businesses', (req, res) => {
    // `expectShapes` checks the type but not the presence of a member, so a missing name comes
    // through as undefined and the next line has to catch it, along with one of blanks only.
    const { name, description, color } = expectShapes(req.body, { ...DESCRIBED, color: 'text' });
    if (!name?.trim()) throw new Refusal(400, 'name required');
    res.json({ success: true, id: map.createBusiness({ name, description, color }).id });
  });
  app.patch('/api/map/businesses/:id', (req, res) => {
    map.updateBusiness(req.params.id, expectShapes(req.body, { ...DESCRIBED, color: 'text' }));
    res.json({ success: true });
  });
  app.delete('/api/map/businesses/:id', (req, res) => {
    map.deleteBusiness(req.params.id);
    res.json({ success: true });
  });
  app.get('/api/map/businesses/:id/refs', (req, res) => {
    const { id } = req.params;
    res.json({ success: true, refs: listDataRefs(id), policies: listBusinessKnowledge(id) });
  });

  app.post('/api/map/pipelines', (req, res) => {
    const { businessId, name, description } = expectShapes(req.body, { ...DESCRIBED, businessId: 'text' });
    if (!businessId || !name?.trim()) throw new Refusal(400, 'businessId and name required');
    res.json({ success: true, id: map.createPipeline(businessId, { name, description }) });
  });
  app.patch('/api/map/pipelines/:id', (req, res) => {
    map.updatePipeline(req.params.id, expectShapes(req.body, DESCRIBED));
    res.json({ success: true });
  });
  app.delete('/api/map/pipelines/:id', (req, res) => {
    map.deletePipeline(req.params.id);
    res.json({ success: true });
  });

  setupNodeRoutes(app);
  setupContractRoutes(app);
  setupKnowledgeRoutes(app);

  app.post('/api/map/links', (req, res) => {
    const expected = { fromNodeId: 'text', toNodeId: 'text', label: 'text' } as const;
    const { fromNodeId, toNodeId, label } = expectShapes(req.body, expected);
    // A link needs two different ends. One from a node to itself gets the same refusal as one with
    // an end missing.
    if (!fromNodeId || !toNodeId || fromNodeId === toNodeId) {
      throw new Refusal(400, 'fromNodeId and toNodeId required');
    }
    res.json({ success: true, id: map.createLink(fromNodeId, toNodeId, label) });
  });
  app.delete('/api/map/links/:id', (req, res) => {
    map.deleteLink(req.params.id);
    res.json({ success: true });
  });

  app.get('/api/map/executions/:id', (req, res) => {
    res.json({ success: true, ...map.readRun(req.params.id) });
  });
  app.post('/api/map/executions/:id/closeout/retry', async (req, res) => {
    const { returnToAgentId } = expectShapes(req.body, { returnToAgentId: 'text' });
    // A missing or empty agent id both become null, so the service has one value for "no agent
    // named".
    const answer = await map.retryCloseout(req.params.id, returnToAgentId || null);
    // This service reports failure in its answer and does not need to throw, so the status is
    // derived from it: `success: false` is sent whole, with 400.
    res.status(answer.success ? 200 : 400).json(answer);
  });
}

/** Nodes, what hangs on them, and what they have done. */
function setupNodeRoutes(app: Express): void {
  app.post('/api/map/nodes', (req, res) => {
    // The name is taken out to be checked and put back below; `others` carries the remaining
    // members.
    const { pipelineId, name, ...others } = expectShapes(req.body, { ...DESCRIBED, pipelineId: 'text' });
    if (!pipelineId || !name?.trim()) throw new Refusal(400, 'pipelineId and name required');
    res.json({ success: true, id: map.createNode(pipelineId, { ...others, name }) });
  });
  app.patch('/api/map/nodes/:id', (req, res) => {
    // Members beyond the described ones pass through as well. That is how `executionMode` reaches
    // `updateNode`, which refuses a value such as `auto`.
    map.updateNode(req.params.id, expectShapes(req.body, DESCRIBED));
    res.json({ success: true });
  });
  app.delete('/api/map/nodes/:id', (req, res) => {
    map.deleteNode(req.params.id);
    res.json({ success: true });
  });
  app.post('/api/map/nodes/:id/move', (req, res) => {
    const { pipelineId } = expectShapes(req.body, { pipelineId: 'text' });
    if (!pipelineId) throw new Refusal(400, 'pipelineId required');
    map.moveNode(req.params.id, pipelineId);
    res.json({ success: true });
  });
  app.get('/api/map/nodes/:id/runs', (req, res) => {
    res.json({ success: true, runs: map.listRuns(req.params.id) });
  });
  app.get('/api/map/nodes/:id/outputs', async (req, res) => {
    res.json({ success: true, files: await map.listOutputs(req.params.id) });
  });
  app.get('/api/map/nodes/:id/outputs/file', async (req, res, next) => {
    // Path and time go on as they stand in the query, unchecked here; `findOutput` refuses bad
    // ones. The time tells apart files of the same name left by different jobs.
    const file = await map.findOutput(req.params.id, req.query.path, req.query.mtime);
    sendStoredFile(res, next, file);
  });

  app.post('/api/map/mounts', (req, res) => {
    const expected = { nodeId: 'text', itemType: 'text', itemId: 'text', alias: 'text' } as const;
    const { nodeId, itemType, itemId, alias } = expectShapes(req.body, expected);
    // `find` returns the matching constant, which gives `type` the narrow type that `attachMount`
    // wants. An unknown type yields undefined and is refused with the list of those allowed.
    const type = map.MOUNT_TYPES.find(each => each === itemType);
    if (!nodeId || !itemId || !type) {
      throw new Refusal(400, `nodeId/itemId required, itemType in ${map.MOUNT_TYPES.join('|')}`);
    }
    res.json({ success: true, ...map.attachMount({ nodeId, itemType: type, itemId, alias }) });
  });
  app.put('/api/map/mounts/:id/table-config', (req, res) => {
    // All of the body except `tableId` is the mapping, whatever its members are called.
    const { tableId, ...mapping } = expectShapes(req.body, { tableId: 'text' });
    res.json({ success: true, config: map.setMountTableConfig(req.params.id, tableId ?? '', mapping) });
  });
  app.delete('/api/map/mounts/:id', (req, res) => {
    map.detachMount(req.params.id);
    res.json({ success: true });
  });
}

/** What goes from node to node, and who is woken by it. */
function setupContractRoutes(app: Express): void {
  app.get('/api/map/nodes/:id/contract', (req, res) => {
    res.json({ success: true, ...map.describeContract(req.params.id) });
  });
  app.put('/api/map/nodes/:id/contract', (req, res) => {
    // `replaces` is the contract as the caller last saw it. If the stored one has changed since,
    // the service answers 409 with `NODE_CHANGED` and keeps what is there.
    const { contract, replaces } = req.body;
    res.json({ success: true, ...map.setContract(req.params.id, contract, replaces) });
  });
  app.post('/api/map/nodes/:id/wire', (req, res) => {
    const { id } = req.params;
    const { agentId, tableId, on } = expectShapes(req.body, { agentId: 'text', tableId: 'text' });
    if (!agentId || !tableId) throw new Refusal(400, 'agentId/tableId required');
    // Only a literal `false` unwires. If `on` is missing or anything else, the table is wired.
    const change = on === false ? map.unwireTable : map.wireUpstream;
    res.json({ success: true, ...change(id, agentId, tableId) });
  });
  app.get('/api/map/edges/contract', (req, res) => {
    const { from, to, days } = req.query;
    if (!from || !to) throw new Refusal(400, 'from/to required');
    // Query values are texts, so `days=7` becomes 7. Without the parameter the result is NaN,
    // which is passed on as it is.
    res.json({ success: true, ...map.edgeContract(String(from), String(to), Number(days)) });
  });
  app.get('/api/map/contract-status', (_req, res) => {
    res.json({ success: true, nodes: map.allStatus() });
  });
  app.get('/api/map/flow', (req, res) => {
    res.json({ success: true, flow: map.flow(Number(req.query.days)) });
  });
}

/** What a business may use, and what of it the runs of each node get. */
function setupKnowledgeRoutes(app: Express): void {
  app.post('/api/map/data-refs', (req, res) => {
    const expected = { businessId: 'text', kind: 'text', refId: 'text', alias: 'text' } as const;
    const { businessId, kind, refId, alias } = expectShapes(req.body, expected);
    if (!businessId || !kind || !refId) throw new Refusal(400, 'businessId/kind/refId required');
    res.json({ success: true, id: map.addDataRef(businessId, { kind, refId, alias }) });
  });
  app.delete('/api/map/data-refs/:id', (req, res) => {
    map.removeDataRef(req.params.id);
    res.json({ success: true });
  });
  app.get('/api/map/nodes/:id/knowledge', (req, res) => {
    const { id } = req.params;
    // The node leads to its business: the refs are those of the whole business, the policies those
    // of this node alone. A node without a business answers 404, so the lists are never read for
    // nothing.
    const businessId = businessOfNode(id);
    if (!businessId) throw new Refusal(404, 'node not found');
    res.json({ success: true, refs: listDataRefs(businessId), policies: listNodeKnowledge(id) });
  });
  app.put('/api/map/nodes/:id/knowledge', (req, res) => {
    // As with the contract, `replaces` holds the policies that the caller has seen, and an
    // outdated one is refused.
    const { policies, replaces } = req.body;
    res.json({ success: true, policies: map.replaceNodeKnowledge(req.params.id, policies, replaces) });
  });
}

/** Refuses every change of what only the author of a shared business may change. */
const keepTeamStructure: RequestHandler = (req, _res, next) => {
  // Methods that only read pass at once, before the body is touched.
  if (['GET', 'HEAD', 'OPTIONS'].includes(req.method)) return next();
  // A batch names what runs by where it is mounted, and changes rows alone.
  const { mountId, ...others } = req.body as Record<string, unknown>;
  // For a batch, `mountId` is left out of the check, so a mount in a shared business may be named
  // there. For any other path it is put back; if it was absent it is undefined, which the check
  // for texts skips.
  const members = req.path.endsWith('/run-batch') ? others : { ...others, mountId };
  // The address is decoded first, since `t%3Anode%3Ak` names the same node as `t:node:k`. The
  // original URL also includes the query, and the values of the body are looked at beside it.
  const texts = [decoded(req.originalUrl), ...Object.values(members)];
  const isStructure = texts.some(text => typeof text === 'string' && namesTeamStructure(text));
  // `next` with a value ends in the error handlers, and with undefined goes on to the route.
  next(isStructure ? map.refuseTeamShell() : undefined);
};

function decoded(url: string): string {
  try {
    return decodeURIComponent(url);
  } catch {
    // `decodeURIComponent` throws on a broken escape such as `%zz`. The address is then checked as
    // it was written, so the guard itself does not fail.
    return url;
  }
}
