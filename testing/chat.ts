import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { BackendOptions, TestBackend } from './backend.ts';
import type { ModelAnswer, ModelRequest, ModelServer } from './modelServer.ts';

/**
 * Options for a backend that knows one model, the scripted one, and these agents. The model is called without
 * a gateway in between, unless `viaGateway` asks for the real one.
 */
export function withModel(
  model: ModelServer,
  { agents = ['agent-001'], contextLength, viaGateway = false, env = {} }: WithModel = {},
): BackendOptions {
  return {
    env: { ...(!viaGateway && { LITELLM_PROXY_URL: model.baseUrl.replace(/\/v1$/, '') }), ...env },
    prepare(dataDir) {
      const llms = [
        { id: 'scripted', name: 'Scripted', model: 'openai/scripted', baseUrl: model.baseUrl, apiKey: 'k' },
      ];
      write(
        join(dataDir, 'config'),
        'models.json',
        JSON.stringify({ formatVersion: 2, llms, activeLlmId: 'scripted' }),
      );
      for (const id of agents) {
        const window = contextLength ? `contextLength: ${contextLength}\n` : '';
        const persona = `---\nid: ${id}\nname: Agent ${id}\nrole: helper\n${window}---\n# Backstory\n\nHelps.\n\n# Experience\n`;
        write(join(dataDir, 'agents'), `${id}.md`, persona);
      }
    },
  };
}

interface WithModel {
  agents?: string[];
  /** The agents' window in tokens. */
  contextLength?: number;
  viaGateway?: boolean;
  env?: Record<string, string>;
}

function write(folder: string, name: string, content: string): void {
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, name), content);
}

/** Sends a message as the chat screen does; answers the acceptance. */
export function say(backend: TestBackend, agentId: string, content: string, more: object = {}): Promise<any> {
  return backend.json('/api/message/send', { body: { agentId: `CrewAI:${agentId}`, content, ...more } });
}

/**
 * What a model answers when an agent has to look through its earlier chat before it goes on: it reads the
 * newest words of the user and makes them its goal. Null for every other request.
 */
export function answerReview({ body }: ModelRequest): ModelAnswer | null {
  if (!body.tools?.some((tool: any) => tool.function.name === 'finish_review')) return null;
  const call = (name: string, args: object): ModelAnswer => [{ toolCall: { name, arguments: args } }];
  const last = body.messages.at(-1);
  const result = last.role === 'tool' ? JSON.parse(last.content) : {};
  if (!result.events) {
    const { latestUser } = JSON.parse(body.messages[1].content);
    return call('read_conversation', { eventIds: [latestUser.eventId] });
  }
  return call('finish_review', reviewOf(result.events[0].eventId));
}

/** The result of a review that has found the user's goal, and nothing else unless it is given. */
export function reviewOf(goalEventId: string, found: object = {}) {
  return {
    goal: { text: 'goal', eventId: goalEventId },
    constraints: [],
    verifiedDone: [],
    unfinished: [],
    nextStep: 'answer',
    uncertainties: [],
    tasks: [],
    durable: [],
    ...found,
  };
}
