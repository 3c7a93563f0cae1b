/*
 * Reaches the agents over the backend's HTTP interface: it lists them, hands one a message and
 * then asks again and again until the reply is stored. Requests go through one private method,
 * which reads address and key anew and turns transport failures into readable errors. `invoke`
 * gives the task ID that `waitForResult` needs, and its failures say whether the agent may already
 * have begun, which decides if asking again could double the work.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { DATA_DIR } from '../../../../config.ts';
import type { MessageRow } from '../../../../shared/records/chat.ts';
import { bare } from '../../../../shared/rules/agentId.ts';
import type { AgentBridge } from '../../agentBridge.ts';
import { type AgentReply, storedOutcome } from '../../agentReply.ts';
import { BridgeFailure } from '../../bridgeFailure.ts';
import type { WeixinSettings } from '../records.ts';

const LOOK_MS = 1000;

interface ListedAgent {
  id: string;
  name?: string;
  connected?: boolean;
}

/** The way to the agents from outside the workbench: its HTTP interface. */
export class VantrelClient implements AgentBridge {
  /**
   * A function instead of a value: changed settings count from the next request on, and the client
   * can be built before the settings exist.
   */
  readonly #settings: () => WeixinSettings;

  constructor(settings: () => WeixinSettings) {
    this.#settings = settings;
  }

  /** Without an address of its own, the backend is where it says itself. */
  get url(): string {
    const { vantrelUrl } = this.#settings();
    return vantrelUrl || `http://127.0.0.1:${portOfBackend()}`;
  }

  async #ask<Answer extends object>(path: string, init: RequestInit = {}): Promise<Partial<Answer>> {
    const { apiKey } = this.#settings();
    const headers = {
      'Content-Type': 'application/json',
      ...(apiKey && { Authorization: `Bearer ${apiKey}` }),
    };
    // `fetch` rejects only when no response comes, so an error status needs the check below. The
    // path begins with a slash and replaces any path in the configured address.
    const answer = await fetch(new URL(path, this.url), { ...init, headers }).catch(explain);
    if (!answer.ok) throw new Error(`Vantrel HTTP ${answer.status}`);
    return answer.json() as Promise<Partial<Answer>>;
  }

  async health(): Promise<void> {
    await this.#ask('/health');
  }

  async agents(): Promise<ListedAgent[]> {
    const { agents = [] } = await this.#ask<{ agents: ListedAgent[] }>('/api/agents');
    return agents.map(agent => ({ ...agent, id: bare(agent.id) }));
  }

  async invoke(
    { agentId, content }: { agentId: string; content: string },
    signal: AbortSignal,
  ): Promise<string> {
    const body = { agentId: `CrewAI:${bare(agentId)}`, content, type: 'chat', preempt: false };
    const init = { method: 'POST', body: JSON.stringify(body), signal };
    const asked = this.#ask<{ taskId: string; error: string }>('/api/message/send', init);
    const { taskId, error } = await asked.catch(({ message, cause }: Error) => {
      // Who refuses connections has nothing; otherwise the turn may have begun.
      const mark = message.includes('ECONNREFUSED') ? 'unsent' : 'invokeUncertain';
      // `explain` puts the system's error code into the message, which is where the mark above
      // finds it. An HTTP 500 or an abort therefore counts as uncertain.
      throw new BridgeFailure(message, mark, cause);
    });
    // A successful response without an ID proves nothing about the turn either, so this is
    // uncertain as well.
    if (!taskId) throw new BridgeFailure(error || 'Agent acknowledged without a task ID', 'invokeUncertain');
    return taskId;
  }

  async waitForResult(taskId: string, signal: AbortSignal): Promise<AgentReply> {
    // There is no time limit here. The loop ends with a stored message, a dropped task, a failed
    // request or the caller's signal.
    for (;;) {
      const path = `/api/messages/by-task/${taskId}`;
      const answer = await this.#ask<{ message: MessageRow | null; dropped: true }>(path, { signal });
      const { message = null, dropped } = answer;
      if (message || dropped) {
        const outcome = storedOutcome(message);
        if (outcome instanceof BridgeFailure) throw outcome;
        return outcome;
      }
      // With the signal, an abort ends the pause at once instead of after the full second.
      await sleep(LOOK_MS, undefined, { signal });
    }
  }

  mayAnswer = () => true;
}

/**
 * Read at each use, so a backend that has come back on another port is found by the next request.
 */
function portOfBackend(): string {
  try {
    return readFileSync(join(DATA_DIR, '.server-port'), 'utf8').trim();
  } catch {
    return '4000';
  }
}

function explain(error: Error): never {
  // `fetch` hides the real reason in `cause`: "fetch failed" becomes "Vantrel transport: fetch
  // failed (ECONNREFUSED)".
  const { code, message } = (error.cause ?? error) as NodeJS.ErrnoException;
  throw new Error(`Vantrel transport: ${error.message} (${code ?? message})`, { cause: error });
}
