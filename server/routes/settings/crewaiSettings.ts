/*
 * Serves the settings API under `/api/crewai` from one table of method, path and handler. A loop
 * registers each row with Express and sends what the handler returns as JSON, so handlers answer
 * by returning, refuse by throwing and never see the response object. PATCH bodies and the bodies
 * of MCP servers go through a shape check before a service gets them. Deleting an agent has
 * conditions of its own, which are checked here before the service is called.
 */
import type { Express, Request } from 'express';
import { t } from '../../i18n/index.ts';
import { tellFailuresAs } from '../../middleware/errors.ts';
import { findJobsOfAgent } from '../../models/agentJobs.ts';
import { createAgent, deleteAgent, listAgents, updateAgent } from '../../services/agents/index.ts';
import { testLLM } from '../../services/llm/index.ts';
import {
  createCrew,
  createMcpServer,
  deleteCrew,
  deleteMcpServer,
  getConfig,
  listCrews,
  mcpServerStates,
  updateConfig,
  updateCrew,
  updateMcpServer,
} from '../../services/settings/index.ts';
import type { McpServerEntry } from '../../shared/records/runtime.ts';
import { Refusal } from '../../shared/refusal.ts';
import { bare } from '../../shared/rules/agentId.ts';
import { listPlandecks } from '../../storage/plandecks/index.ts';
import { listMcpServers, searchTemplates } from '../../storage/settings/index.ts';
import { expectShapes } from '../input.ts';

// What would break the agent, crew or server later on; other members say all they can in any shape.
const AGENT = { tools: 'texts', backstory: 'text', experience: 'text' } as const;
const CREW = { name: 'text', agentIds: 'texts', tasks: 'objects', memberSpeakModes: 'object' } as const;
const MCP_SERVER = {
  name: 'text',
  url: 'text',
  command: 'text',
  args: 'texts',
  cwd: 'text',
  env: 'object',
  headers: 'object',
  allowedAgents: 'texts',
} as const;

/**
 * `id` is undefined at run time on paths without `:id`, whatever the type says, so only handlers
 * of paths with one may read it. A handler may also return a promise, since the loop awaits the
 * result.
 */
type Handler = (request: { id: string; body: Record<string, unknown> }) => unknown;

/**
 * The table is built while the module loads. `refuseDepartments` can stand in it directly because
 * function declarations are hoisted; the constants further down, such as `asServer`, may only be
 * used inside the arrow functions, which run later.
 */
const routes: [method: 'get' | 'post' | 'patch' | 'delete', path: string, handler: Handler][] = [
  ['get', '/agents', () => ({ agents: listAgents() })],
  ['post', '/agents', ({ body }) => ({ success: true, agent: createAgent(body) })],
  [
    'patch',
    '/agents/:id',
    ({ id, body }) => ({ success: true, agent: updateAgent(id, expectShapes(body, AGENT)) }),
  ],
  ['delete', '/agents/:id', ({ id }) => removeAgent(bare(id))],
  ['get', '/agents/:id/plandecks', ({ id }) => ({ agentId: id, plandecks: plandecksOf(bare(id)) })],

  ['get', '/crews', () => ({ crews: listCrews() })],
  ['post', '/crews', ({ body }) => ({ success: true, crew: createCrew(body) })],
  [
    'patch',
    '/crews/:id',
    ({ id, body }) => ({ success: true, crew: updateCrew(id, expectShapes(body, CREW)) }),
  ],
  ['delete', '/crews/:id', ({ id }) => done(() => deleteCrew(id))],
  ['get', '/departments', () => ({ departments: listCrews().map(crew => crew.name) })],
  ['post', '/departments', refuseDepartments],
  ['delete', '/departments/:id', refuseDepartments],

  ['get', '/config', () => getConfig()],
  ['post', '/config', ({ body }) => ({ success: true, config: updateConfig(body) })],
  ['post', '/test-llm', ({ body }) => testLLM(body)],
  ['get', '/search/templates', () => ({ templates: searchTemplates() })],

  ['get', '/mcp/servers', () => ({ servers: listMcpServers(), states: mcpServerStates() })],
  ['post', '/mcp/servers', ({ body }) => ({ success: true, server: createMcpServer(asServer(body)) })],
  [
    'patch',
    '/mcp/servers/:id',
    ({ id, body }) => ({ success: true, server: updateMcpServer(id, asServer(body)) }),
  ],
  ['delete', '/mcp/servers/:id', ({ id }) => done(() => deleteMcpServer(id))],
];

/** The user's agents, crews, models, MCP servers and search sources. */
export function setupCrewaiSettingsRoutes(app: Express): void {
  // Express runs middleware in the order of registration, so both lines must stay ahead of the
  // loop. A plandecks request passes through both, the narrower one second.
  app.use('/api/crewai', tellFailuresAs('message'));
  app.use('/api/crewai/agents/:id/plandecks', tellFailuresAs('only-error'));
  for (const [method, path, handler] of routes) {
    app[method](`/api/crewai${path}`, async (req: Request<{ id: string }>, res) => {
      res.json(await handler({ id: req.params.id, body: req.body }));
    });
  }
}

/**
 * The cast is for the compiler alone and checks nothing at run time.
 */
const asServer = (body: Record<string, unknown>) => expectShapes(body, MCP_SERVER) as Partial<McpServerEntry>;

/** Older clients know crews by this name. */
function refuseDepartments(): never {
  throw new Refusal(410, 'Departments are replaced by Crews. Use POST /crews instead.', { form: 'detail' });
}

/**
 * `action` has to finish synchronously: a promise from it would be dropped and success reported
 * before it settled. If it throws, no success is sent.
 */
function done(action: () => void): object {
  action();
  return { success: true };
}

/**
 * Only the stored side is normalized here, so callers must pass an id that has already gone
 * through `bare`.
 */
const plandecksOf = (agentId: string) => listPlandecks().filter(({ agent }) => bare(agent) === agentId);

/**
 * Plandecks are checked before jobs, so an agent bound to both is refused with the plandeck code
 * alone, and the jobs show up on the next try. Nothing is deleted until both lists are empty.
 */
function removeAgent(id: string): object {
  const plandecks = plandecksOf(id).map(plandeck => plandeck.name || plandeck.id);
  if (plandecks.length > 0) {
    const message = t('api.crewai.agentBoundPlandeck', { names: plandecks.join('、') });
    throw new Refusal(400, message, { code: 'AGENT_BOUND_TO_PLANDECK' });
  }
  const jobs = findJobsOfAgent(id);
  if (jobs.length > 0) {
    const message = t('api.crewai.agentBoundJob', { names: jobs.join('、') });
    throw new Refusal(400, message, { code: 'AGENT_BOUND_TO_JOB' });
  }
  return done(() => deleteAgent(id));
}
