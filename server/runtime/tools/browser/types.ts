import type { TurnMeta } from '../../session/types.ts';

/** The browsers beside the chats. What can't be done is thrown as a refusal with a code. */
export interface ChatBrowsers {
  /** The id of the chat, if its browser is that of the agent or crew whose turn it is. */
  assertToolScope: (chatSessionId: unknown, toolMeta?: TurnMeta) => string;
  open: (chatSessionId: string, url: unknown, options?: { signal?: AbortSignal }) => Promise<object>;
  request: (
    chatSessionId: string,
    asked: Record<string, unknown>,
    toolMeta?: TurnMeta,
    options?: { signal?: AbortSignal },
  ) => Promise<object>;
}
