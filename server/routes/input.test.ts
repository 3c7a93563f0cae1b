import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { expect, test } from 'vitest';
import { startBackend } from '../../testing/backend.ts';

const VALUES = [5, true, 'x', {}, [], [null], [{ id: 5 }]];
const AGENT = ['name', 'role', 'goal', 'tools', 'backstory', 'experience', 'llmId', 'llmApiKey', 'maxIter'];
const CREW = ['name', 'description', 'agentIds', 'tasks', 'process', 'managerAgentId', 'memberSpeakModes'];
const SERVER = ['name', 'transport', 'url', 'command', 'args', 'cwd', 'env', 'headers', 'allowedAgents'];
const JOB = ['title', 'status', 'type', 'agent', 'crewId', 'appMeta', 'scheduleDays', 'scheduleTimes'];
const STEP = ['title', 'stepType', 'description', 'agent', 'plandeckId', 'stepOrder', 'transitions'];
const MESSAGE = ['agentId', 'content', 'message', 'type', 'history', 'imagePaths', 'jobId', 'chatSessionId'];

/** What changes something, with the members that it reads, and a body that would be accepted. */
const requests: [method: string, path: string, members: string[], body?: object][] = [
  ['POST', '/api/crewai/agents', AGENT, { name: 'A', role: 'R', goal: 'G' }],
  ['PATCH', '/api/crewai/agents/agent-101-gongzuo', AGENT],
  ['POST', '/api/crewai/crews', CREW, { name: 'C', agentIds: ['a'] }],
  ['POST', '/api/crewai/mcp/servers', SERVER, { name: 'M' }],
  ['PATCH', '/api/crewai/mcp/servers/mcp-001', SERVER],
  ['POST', '/api/crewai/config', ['llms', 'activeLlmId', 'llm', 'webSearch', 'resources']],
  ['POST', '/api/crewai/config', ['sources', 'apiKey'].map(name => `webSearch.${name}`)],
  ['POST', '/api/crewai/test-llm', ['id']],
  ['PATCH', '/api/crewai/jobs/j', JOB],
  ['POST', '/api/crewai/jobs/j/steps', STEP, { title: 'S' }],
  ['PATCH', '/api/crewai/job-steps/s', STEP],
  ['POST', '/api/crewai/jobs/j/steps/reorder', ['stepIds']],
  ['POST', '/api/message/send', MESSAGE, { agentId: 'a', content: 'Hi' }],
  ['POST', '/api/crewai/chat', MESSAGE, { agentId: 'a', content: 'Hi' }],
  ['POST', '/api/crewai/crews/c/run', ['userInput', 'chatSessionId']],
  ['POST', '/api/messages', ['from', 'to', 'type', 'content']],
  ['POST', '/api/config/adapters', ['adapters']],
  ['POST', '/api/config/locale', ['locale']],
  ['POST', '/api/adapter/test', ['type', 'url', 'token']],
  ['POST', '/api/open-file', ['path']],
  [
    'POST',
    '/api/agent/progress',
    ['type', 'agentId', 'taskId', 'data', 'jobId'],
    { type: 'complete', agentId: 'a' },
  ],
];

test('takes no member of a wrong shape for a fault of its own', async () => {
  await using backend = await startBackend();
  const db = new DatabaseSync(join(backend.dataDir, 'db', 'morlith.db'));
  db.exec(`INSERT INTO jobs (id, title, type) VALUES ('j', 'Job', 'recurring');
    INSERT INTO job_steps (id, job_id, step_order, title) VALUES ('s', 'j', 0, 'Step')`);
  db.close();
  const faults: string[] = [];
  for (const [method, path, members, body] of requests) {
    for (const member of members) {
      for (const value of VALUES) {
        const [outer, inner] = member.split('.') as [string, string?];
        const request = { ...body, [outer]: inner ? { [inner]: value } : value };
        const answer = await backend.request(path, { method, body: request });
        const text = await answer.text();
        if (answer.status >= 500) faults.push(`${method} ${path} ${JSON.stringify(request)}: ${text}`);
      }
    }
  }
  expect(faults).toEqual([]);
  for (const path of [
    '/api/agents',
    '/api/crewai/agents',
    '/api/crewai/crews',
    '/api/crewai/config',
    '/health/detailed',
  ]) {
    expect((await backend.request(path)).status, path).toBe(200);
  }
});
