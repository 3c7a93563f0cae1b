/*
 * Turns one stored row of an agent's chat into an entry for that agent to read: a head that says
 * in the second person what happened, and the text that stands below it. Chat notes are sorted out
 * first, then rows are told by their sender where that is the dashboard or a hook, and only then
 * by their type. What fits no case is told as a plain notice, unless it is empty.
 */
import { titleForUsers } from '../../../models/appWorkflows.ts';
import { readRecord } from '../../../models/jsonColumns.ts';
import { detailsOf, timeOf } from '../../../models/messageParts.ts';
import type { ChatNote, MessageRow } from '../../../shared/records/chat.ts';
import {
  AGENT_MESSAGE,
  readCloseout,
  readTeamWork,
  readWaitingRows,
  readWake,
  type Wake,
} from '../../../shared/rules/messages/agentPrompts.ts';
import { CHAT_NOTE } from '../../../shared/rules/messages/chatMessage.ts';
import { agentName } from '../../../storage/personas/index.ts';
import { type Entry, inQuotes } from './write.ts';

/** What has come into a chat, or what the page has done there; null for what says nothing to the agent. */
export function readCard(row: MessageRow, agentId: string): Entry | null {
  const { type, from_agent: from, to_agent: to } = row;
  const content = row.content ?? '';
  // Undefined for the text brings in the row's own content, as with a closeout that has no output;
  // an empty string does not, so a trigger without an event gets no text here, only its task.
  const tell = (head: string, text = content): Entry => ({ at: timeOf(row), head, text });
  if (type === CHAT_NOTE) return readNote(readRecord<ChatNote>(content), tell);
  if (from === 'dashboard') return tell('The user gave you work');
  if (from === 'hook') {
    const { trigger, task, event, data }: Wake = readWake(content) ?? { trigger: '', task: content };
    const json = readRecord(data ?? null);
    // Data that does not read as a record follows the event just as it came.
    const news = event ? `${event} ${json ? JSON.stringify(json) : data}` : '';
    const rows = readWaitingRows(task);
    // How the agent was to take them would have it do that again.
    if (rows) return tell(`Rows in ${inQuotes(rows.table)} at ${inQuotes(rows.node)} woke you`, news);
    return { ...tell(`Your trigger ${inQuotes(trigger)} woke you`, news), task };
  }
  if (type === 'agent_msg') {
    const text = AGENT_MESSAGE.read(content)?.text ?? content;
    return from === agentId
      ? tell(`You wrote to ${nameOf(to)}`, text)
      : tell(`${nameOf(from)} wrote to you`, text);
  }
  if (type === 'subagent_result') return tell('Your sub-agent reported');
  if (type === 'node_closeout') {
    // Work asked for by the team has the same type as the result of a run, so it is ruled out
    // first.
    if (readTeamWork(content)) return tell('Somebody of the team asked you for work');
    const run = readCloseout(content);
    const place = inQuotes(run?.places.join(' › ') ?? '');
    return tell(`You were to take over the result of a run at ${place} (${run?.state})`, run?.output);
  }
  if (type === 'connector_message') {
    const { senderName, senderId, chatName, chatId, isGroup } = detailsOf(row).origin ?? {};
    const sender = inQuotes(senderName || senderId || 'somebody');
    const group = isGroup ? ` in the group ${inQuotes(chatName || '')}` : '';
    const place = `${from?.replace('connector:', '')}${group}${chatId ? `, chat id ${inQuotes(chatId)}` : ''}`;
    return { ...tell(`${sender} wrote to you on ${place}`), isBrought: true };
  }
  return content ? tell('Notice in this chat') : null;
}

function readNote(note: ChatNote | null, tell: (head: string, text: string) => Entry): Entry | null {
  switch (note?.type) {
    case 'job-started': {
      const { jobId, title = titleForUsers(jobId), stepCount } = note;
      const job = `${title} (job id: ${jobId}, steps: ${stepCount})`;
      return tell('The user had a job made of a plan of yours', job);
    }
    case 'card-saved':
      return tell('The user saved the execution template that you had proposed', note.name);
    // A row whose content gives no note ends here, too, as its type comes out undefined.
    case 'context-cleared':
    case 'context-compacted':
    case undefined:
      return null;
  }
}

export const nameOf = (agentId: string | null): string => inQuotes(agentName(agentId ?? ''));
