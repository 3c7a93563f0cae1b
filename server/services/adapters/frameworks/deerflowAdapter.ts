import { isRecord } from '../../../shared/isRecord.ts';
import { fetchOutside, readBytes, rootCause } from '../../../shared/outside/index.ts';
import { AskingAdapter, type Reply } from './askingAdapter.ts';
import { messageText } from './messageText.ts';
import type { AdapterMessage, AdapterOptions, ListedAgent } from './types.ts';
import { webAddress } from './webAddress.ts';

const DEFAULT_ADDRESS = 'http://127.0.0.1:2026';
const REQUEST_MS = 30_000;
/** The server answers once its agent has finished. */
const RUN_MS = 300_000;
const MAX_ANSWER_BYTES = 16 * 1024 * 1024;

interface DeerFlowMessage extends AdapterMessage {
  /** How thoroughly the agent works. */
  mode?: 'flash' | 'standard' | 'pro' | 'ultra';
  /** Goes on with an earlier conversation. */
  threadId?: string;
}

interface RequestOptions {
  method?: string;
  json?: object;
  timeoutMs?: number;
}

/** A DeerFlow server: one lead agent, which extends itself with skills. */
export class DeerFlowAdapter extends AskingAdapter {
  readonly name = 'deerflow';
  readonly type = 'deerflow';
  protected readonly title = 'DeerFlow';
  protected readonly mainAgent = 'deerflow-main';
  readonly #address: string;
  readonly #headers: Record<string, string>;

  constructor({ url, token }: AdapterOptions) {
    super();
    this.#address = webAddress(url) ?? DEFAULT_ADDRESS;
    this.#headers = {
      'Content-Type': 'application/json',
      ...(token && { Authorization: `Bearer ${token}` }),
    };
  }

  protected async reach(): Promise<void> {
    if (!(await this.#try('Health check failed:', '/health')))
      throw new Error('DeerFlow health check failed');
  }

  async healthCheck(): Promise<boolean> {
    return this.ready && (await this.#try('Health check failed:', '/health')) !== undefined;
  }

  async listAgents(): Promise<(ListedAgent & { isDefault: true; skills: unknown[] })[]> {
    const skills = listIn(await this.#try('Failed to list skills:', '/api/skills'), 'skills');
    return [
      {
        id: this.mainAgent,
        name: 'DeerFlow Agent',
        status: this.ready ? 'online' : 'offline',
        connected: this.ready,
        framework: this.type,
        isDefault: true,
        skills,
      },
    ];
  }

  protected async ask(_agentId: string, message: DeerFlowMessage): Promise<Reply> {
    const threadId = message.threadId || (await this.#createThread());
    const result = await this.#request('/api/runs/wait', {
      json: {
        assistant_id: 'lead_agent',
        input: { messages: [{ role: 'user', content: messageText(message) }] },
        config: { configurable: { thread_id: threadId } },
        context: { mode: message.mode || 'standard' },
      },
      timeoutMs: RUN_MS,
    });
    this.pushReply(this.mainAgent, readReply(result), { threadId });
    return { threadId, result };
  }

  async listSessions() {
    const json = { limit: 100, offset: 0 };
    const answer = await this.#try('Failed to list threads:', '/api/threads/search', { json });
    return listIn(answer, 'threads')
      .filter(isRecord)
      .map(thread => {
        const id = thread.id || thread.threadId;
        const name = thread.name || thread.title || `Thread ${id}`;
        return { id, name, updatedAt: thread.updatedAt || thread.last_message_time };
      });
  }

  async getThreadHistory(threadId: string): Promise<unknown> {
    return (await this.#try('Failed to read a thread:', threadPath(threadId))) ?? null;
  }

  async deleteThread(threadId: string): Promise<boolean> {
    const options = { method: 'DELETE' };
    return (await this.#try('Failed to delete a thread:', threadPath(threadId), options)) !== undefined;
  }

  /** A run can go out on a thread that the server doesn't know yet. */
  async #createThread(): Promise<string> {
    const answer = await this.#try('Failed to create thread, using temporary:', '/api/threads', { json: {} });
    const { thread_id, threadId, id } = isRecord(answer) ? answer : {};
    return String(thread_id || threadId || id || `thread_${Date.now()}`);
  }

  /** Undefined if the request fails, which is only logged. */
  async #try(complaint: string, path: string, options?: RequestOptions): Promise<unknown> {
    try {
      return await this.#request(path, options);
    } catch (error) {
      this.warn(complaint, rootCause(error).message);
      return undefined;
    }
  }

  async #request(path: string, options: RequestOptions = {}): Promise<unknown> {
    const { json, method = json ? 'POST' : 'GET', timeoutMs = REQUEST_MS } = options;
    const signal = AbortSignal.timeout(timeoutMs);
    try {
      const body = json && JSON.stringify(json);
      const url = this.#address + path;
      const response = await fetchOutside(url, { method, headers: this.#headers, body, signal });
      const text = (await readBytes(response, MAX_ANSWER_BYTES)).toString();
      if (!response.ok) throw new Error(`HTTP ${response.status}: ${text}`);
      return text === '' ? { ok: true } : JSON.parse(text);
    } catch (error) {
      throw signal.aborted ? new Error('Request timeout') : error;
    }
  }
}

const threadPath = (threadId: string) => `/api/threads/${encodeURIComponent(threadId)}`;

/** The list of that name in an answer, or the answer itself. */
function listIn(answer: unknown, name: string): unknown[] {
  const list = isRecord(answer) ? answer[name] : answer;
  return Array.isArray(list) ? list : [];
}

/** What the agent has said last; without any such message, the whole answer. */
function readReply(answer: unknown): string {
  const state = isRecord(answer) && isRecord(answer.values) ? answer.values : answer;
  const reply = listIn(state, 'messages')
    .filter(isRecord)
    .findLast(({ role, type }) => [role, type].some(speaker => speaker === 'assistant' || speaker === 'ai'));
  const content = reply?.content ?? answer;
  return typeof content === 'string' ? content : JSON.stringify(content);
}
