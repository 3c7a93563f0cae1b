/** The longest message that an agent is given, in UTF-16 units. */
export const MAX_MESSAGE_LENGTH = 10_000;

/** The type of rows in which the page notes what it has done in a conversation; agents don't read them. */
export const CHAT_NOTE = 'chat_note';

/** What a job tells of each of its steps. It would push out what the user is to hear, such as how jobs have ended. */
export const STEP_NEWS = ['workflow_start', 'message_sent', 'agent_reply', 'workflow_step', 'workflow_retry'];

/** How a message names an uploaded file, for agents that open files with their tools. */
export const mentionFile = (path: string) => `[已上传文件: ${path}]`;

/** It ends where the next one begins, or a text full of beginnings would be read again for each of them. */
const MENTION = /\s?\[已上传文件: ((?:(?!\[已上传文件: )[^\]\n]){1,4096})\]/g;

/** A text without the files that it names, and their paths. */
export function splitMentions(text: string): { text: string; paths: string[] } {
  const paths = [...text.matchAll(MENTION)].map(([, path]) => path!);
  return { text: text.replace(MENTION, '').trim(), paths };
}

/** How a message tells the agent which earlier one it answers; each line of that begins with "> ". */
export function quoteMessage(senderName: string, quotedLines: string, text: string): string {
  return `【引用 ${senderName} 的消息】\n${quotedLines}\n\n${text}`;
}

const QUOTED = /^【引用 (.+) 的消息】\n((?:>.*\n)+)\n([\s\S]*)$/;

/** The parts that `quoteMessage` has put together; null for a message that quotes nothing. */
export function splitQuote(message: string): { senderName: string; quoted: string; text: string } | null {
  const [, senderName, lines, text] = QUOTED.exec(message) ?? [];
  if (!senderName || !lines || text === undefined) return null;
  return { senderName, quoted: lines.replace(/^> ?/gm, '').trimEnd(), text };
}
