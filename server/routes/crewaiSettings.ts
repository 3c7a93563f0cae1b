import type { Express, Request, Response } from 'express';
import { t } from '../i18n/index.ts';
import { findJobsOfAgent } from '../models/agentJobs.ts';
import { testLLM } from '../services/llm/modelsConfig/index.ts';
import {
  createAgent,
  createCrew,
  createMcpServer,
  deleteAgent,
  deleteCrew,
  deleteMcpServer,
  getConfig,
  listAgents,
  listCrews,
  listMcpServers,
  SettingsError,
  searchTemplates,
  updateAgent,
  updateConfig,
  updateCrew,
  updateMcpServer,
} from '../services/settings/runtimeConfig/index.ts';
import { bare } from '../shared/rules/agentId.ts';
import { listPlandecks } from '../storage/plandecks/index.ts';

/** Answers with what it returns; what it throws becomes an error answer. */
type Handler = (request: { id: string; body: Record<string, unknown> }) => unknown;

const routes: [method: 'get' | 'post' | 'patch' | 'delete', path: string, handler: Handler][] = [
  ['get', '/agents', () => ({ agents: listAgents() })],
  ['post', '/agents', ({ body }) => ({ success: true, agent: createAgent(body) })],
  ['patch', '/agents/:id', ({ id, body }) => ({ success: true, agent: updateAgent(id, body) })],
  ['delete', '/agents/:id', ({ id }) => removeAgent(bare(id))],
  ['get', '/agents/:id/plandecks', ({ id }) => ({ agentId: id, plandecks: plandecksOf(bare(id)) })],

  ['get', '/crews', () => ({ crews: listCrews() })],
  ['post', '/crews', ({ body }) => ({ success: true, crew: createCrew(body) })],
  ['patch', '/crews/:id', ({ id, body }) => ({ success: true, crew: updateCrew(id, body) })],
  ['delete', '/crews/:id', ({ id }) => done(() => deleteCrew(id))],
  ['get', '/departments', () => ({ departments: listCrews().map(crew => crew.name) })],
  ['post', '/departments', refuseDepartments],
  ['delete', '/departments/:id', refuseDepartments],

  ['get', '/config', () => getConfig()],
  ['post', '/config', ({ body }) => ({ success: true, config: updateConfig(body) })],
  ['post', '/test-llm', ({ body }) => testLLM(body)],
  ['get', '/search/templates', () => ({ templates: searchTemplates() })],

  ['get', '/mcp/servers', () => ({ servers: listMcpServers() })],
  ['post', '/mcp/servers', ({ body }) => ({ success: true, server: createMcpServer(body) })],
  ['patch', '/mcp/servers/:id', ({ id, body }) => ({ success: true, server: updateMcpServer(id, body) })],
  ['delete', '/mcp/servers/:id', ({ id }) => done(() => deleteMcpServer(id))],
];

/** The user's agents, crews, models, MCP servers and search sources. */
export function setupCrewaiSettingsRoutes(app: Express): void {
  for (const [method, path, handler] of routes) {
    app[method](`/api/crewai${path}`, async (req: Request<{ id: string }>, res: Response) => {
      try {
        res.json(await handler({ id: req.params.id, body: req.body }));
      } catch (error) {
        sendLocalError(res, error as Error);
      }
    });
  }
}

/** Older clients know crews by this name. */
function refuseDepartments(): never {
  throw new SettingsError(410, 'Departments are replaced by Crews. Use POST /crews instead.', {
    isDetail: true,
  });
}

function done(action: () => void): object {
  action();
  return { success: true };
}

const plandecksOf = (agentId: string) => listPlandecks().filter(({ agent }) => bare(agent) === agentId);

function removeAgent(id: string): object {
  const plandecks = plandecksOf(id).map(plandeck => plandeck.name || plandeck.id);
  if (plandecks.length > 0) {
    const message = t('api.crewai.agentBoundPlandeck', { names: plandecks.join('、') });
    throw new SettingsError(400, message, { code: 'AGENT_BOUND_TO_PLANDECK' });
  }
  const jobs = findJobsOfAgent(id);
  if (jobs.length > 0) {
    const message = t('api.crewai.agentBoundJob', { names: jobs.join('、') });
    throw new SettingsError(400, message, { code: 'AGENT_BOUND_TO_JOB' });
  }
  return done(() => deleteAgent(id));
}

function sendLocalError(res: Response, error: Error): void {
  if (!(error instanceof SettingsError)) {
    console.error('[Config] Unexpected error:', error);
    res.status(500).json({ success: false, message: error.message });
  } else if (error.isDetail) {
    res.status(error.status).json({ detail: error.message });
  } else {
    res.status(error.status).json({ success: false, code: error.code, message: error.message });
  }
}
