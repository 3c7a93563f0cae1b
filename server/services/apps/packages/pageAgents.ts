import { readFileSync, writeFileSync } from 'node:fs';
import { isRecord } from '../../../shared/isRecord.ts';

type Chat = Record<string, unknown> & { agent: string };

/** What the page of blocks in a folder `ui` says about its chats; nothing where there is no such page. */
function readChats(folder: string): { page: unknown; chats: Chat[] } {
  try {
    const page: unknown = JSON.parse(readFileSync(fileIn(folder), 'utf8'));
    return { page, chats: isRecord(page) ? [...chatsBelow(page.layout)] : [] };
  } catch {
    return { page: null, chats: [] };
  }
}

const fileIn = (folder: string): string => `${folder}/app.json`;

function* chatsBelow(node: unknown): Generator<Chat> {
  if (!isRecord(node)) return;
  const { type, props, children } = node;
  if (type === 'ChatPanel' && isRecord(props) && typeof props.agent === 'string') yield props as Chat;
  if (Array.isArray(children)) for (const child of children) yield* chatsBelow(child);
}

/** The agents with whom the page speaks. */
export const agentsOfPage = (folder: string): string[] => readChats(folder).chats.map(({ agent }) => agent);

/** Has the page speak with other agents. */
export function replaceAgents(folder: string, agentFor: (agent: string) => string): void {
  const { page, chats } = readChats(folder);
  if (chats.every(({ agent }) => agentFor(agent) === agent)) return;
  for (const chat of chats) chat.agent = agentFor(chat.agent);
  writeFileSync(fileIn(folder), JSON.stringify(page, null, 2));
}
