/*
 * Sends messages to agents and crews, cancels their work, and reads back what was said. Starting a
 * run may yield a `taskId`, by which it can be cancelled or its message found later. The history
 * calls share one endpoint and differ only in the query that selects the conversation.
 */
import type {
  Acceptance,
  LatestMessages,
  MessageRow,
  RunningReply,
  SendMessageBody,
} from '../../../server/shared/records/chat.ts';
import { uploadFile } from './files.ts';
import { PATIENT, type RequestOptions, request, url } from './request.ts';

/**
 * Only `success` is certain to be there; check `path` and `url` before use.
 */
export interface UploadedFile {
  success: boolean;
  path?: string;
  url?: string;
  filename?: string;
  isImage?: boolean;
}

/**
 * Each field may be missing, so callers need a fallback such as an empty list.
 */
type History = { messages?: MessageRow[]; running?: RunningReply[]; taskId?: string };

/** Messages, and the files that go with them. */
export const chatApi = {
  sendMessage: (body: SendMessageBody, signal?: AbortSignal) =>
    request<Acceptance & { messageId: string }>('POST', '/api/message/send', body, { signal }),
  runCrew: (crewId: string, userInput: string, chatSessionId: string) =>
    request<{ taskId?: string }>('POST', url`/api/crewai/crews/${crewId}/run`, { userInput, chatSessionId }),
  saveMessage: (
    message: { from: string; to: string; content: string; type: string },
    options?: RequestOptions,
  ) => request('POST', '/api/messages', message, options),
  cancelChat: (taskId: string) => request('POST', url`/api/crewai/chat/cancel/${taskId}`),
  // Text and history go out empty, so the request itself names just the agent and, if given, the
  // time of its last reset. `signal` is added after the patient options are spread and lets the
  // caller give up early.
  compact: (agentId: string, contextResetAt?: string, signal?: AbortSignal) =>
    request<{ summary?: string }>(
      'POST',
      '/api/crewai/compact',
      { agentId, text: '', history: [], contextResetAt },
      { ...PATIENT, signal },
    ),
  // For when no task id is at hand: the agent's id is enough.
  cancelAgentChat: (agentId: string) => request('POST', url`/api/crewai/chat/cancel-agent/${agentId}`),

  getMessageHistory: (agentId: string, limit = 50) =>
    request<History>('GET', url`/api/messages/history?agentId=${agentId}&limit=${limit}`),
  getCrewMessageHistory: (crewId: string, limit = 50) =>
    request<History>('GET', url`/api/messages/history?crewId=${crewId}&limit=${limit}`),
  /** What is newest in each conversation. */
  getLatestMessages: () => request<LatestMessages>('GET', '/api/messages/latest'),
  /** The newest messages of all conversations. */
  getLogs: (limit = 50) => request<{ logs: MessageRow[] }>('GET', url`/api/logs?limit=${limit}`),
  getSystemHistory: (limit = 50) =>
    request<History>('GET', url`/api/messages/history?type=system&limit=${limit}`),
  // `message` is null if there is none for the task, which callers must tell apart from a failed
  // request.
  getMessageByTask: (taskId: string) =>
    request<{ message: MessageRow | null }>('GET', url`/api/messages/by-task/${taskId}`),

  openFile: (path: string) => request('POST', '/api/open-file', { path }),
  uploadImage: (file: File) => uploadFile<UploadedFile>('/api/upload', file),
};
