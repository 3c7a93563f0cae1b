/*
 * Sorts incoming agent and connector messages into conversations: those of an agent, the system's,
 * or a crew's. A card is matched by type and sender in a fixed order, and the first branch that
 * fits decides; whatever fits none counts as words of its sender. Messages go through append and
 * mostly noteActivity of the sessions passed in, and one whose id the conversation already holds
 * is dropped there. Notices are rewritten first, with agents' ids replaced by names from the
 * board.
 */
import type { AgentMessage, ConnectorMessage } from '../../../server/shared/records/chat.ts';
import { bare } from '../../../server/shared/rules/agentId.ts';
import { translate as t } from '../../shared/i18n.ts';
import { useBoardStore } from '../../shared/stores/board.ts';
import { escapeRegExp } from '../../shared/text.ts';
import type { ChatMessage, ChatSession } from './records.ts';
import { hasWords } from './replies.ts';
import { readNotice } from './rows.ts';
import type { Sessions } from './sessions.ts';

/** Puts messages that are no replies into the conversations where they belong. */
export function useCards(
  { sessionAt, sessionOfAgent, systemSession, activeSessionId, append, noteActivity }: Sessions,
  nameOf: (id: string | null) => string,
) {
  const board = useBoardStore();

  function onMessage(card: AgentMessage): void {
    const { id, type = '', from = '', to = '', taskId, crewId, nodeId, timestamp } = card;
    const add = (session: ChatSession | undefined, fields: Partial<Parameters<typeof append>[1]>) => {
      // A card without an id can't be recognised, so it is added each time it comes.
      if (!session || session.messages.some(message => id && message.id === id)) return;
      // The caller's fields come last and win over these defaults.
      append(session, { id, sender: nameOf(from), text: textOf(card), timestamp, nodeId, ...fields });
      noteActivity(session, { isNews: !nodeId, isAgentNotice: Boolean(card.agentId) });
    };

    // Asked before the sender is, so that a closeout sent by the system still reaches the agent it
    // is meant for.
    if (type === 'node_closeout' && to) {
      add(sessionOfAgent(to), { sender: 'system', kind: 'node_closeout', taskId });
    } else if (from === 'system' || /^(?:workflow|message)_/.test(type)) {
      const notice = { id, sender: 'system', timestamp, ...noticeOf(card) };
      add(systemSession, { ...notice, kind: 'notice' });
      // The user has heard of it already.
      const crew = crewId && sessionAt(crewId);
      if (crew) noteAbove(crew, notice);
      // Only a page with no conversation open is led to the notices; an open one stays.
      activeSessionId.value ??= systemSession.id;
    } else if (from === 'hook') {
      add(sessionOfAgent(to), { sender: t('chat.hooks.title'), kind: 'hook', taskId });
    } else if (type === 'agent_msg') {
      const fields = { kind: 'agent_msg', agentId: from, agentFrom: from, agentTo: to } as const;
      // Both ends get a copy; the set leaves one when an agent writes to itself.
      for (const session of new Set([sessionOfAgent(from), sessionOfAgent(to)])) add(session, fields);
    } else {
      add(sessionOfAgent(from), { agentId: from });
    }
  }

  /** Whoever has not begun to speak does so below. */
  function noteAbove(session: ChatSession, notice: Parameters<typeof append>[1]): void {
    append(session, notice);
    const isUnspoken = (message: ChatMessage) => message.isStreaming && !hasWords(message);
    const unspoken = session.messages.filter(isUnspoken);
    // Those who are moved down also get a new time, so that it agrees with their place. With a
    // spoken A and a silent B, a notice N gives A, N, B.
    const timestamp = new Date().toISOString();
    for (const message of unspoken) Object.assign(message, { timestamp });
    session.messages = [...session.messages.filter(message => !isUnspoken(message)), ...unspoken];
  }

  function noticeOf(card: AgentMessage) {
    const notice = readNotice(card.content, card.type);
    return { ...notice, text: withNames(notice.text), jobId: notice.jobId ?? card.jobId };
  }

  /** People know their agents by name. */
  function withNames(text: string): string {
    // A name that is there already may hold an id.
    const names = new Map(
      board.agents.flatMap(({ id, name }) => [id, bare(id), name].map(known => [known, name])),
    );
    // The longest goes first, as a pattern takes the first alternative that fits: with "Ann"
    // before "Ann Lee", only half of the longer name would be matched.
    const ids = [...names.keys()].sort((a, b) => b.length - a.length).map(escapeRegExp);
    return text.replace(
      new RegExp(`(?<![\\w-])(?:${ids.join('|')})(?![\\w-])`, 'g'),
      id => names.get(id) ?? id,
    );
  }

  function onConnectorMessage(message: ConnectorMessage): void {
    const { messageId, connector, to, content, timestamp, details = {} } = message;
    const session = to ? sessionOfAgent(to) : undefined;
    if (!session || session.messages.some(({ id }) => id === messageId)) return;
    append(session, {
      id: messageId,
      sender: 'user',
      kind: 'connector_message',
      connectorType: connector,
      text: content ?? '',
      taskId: details.taskId,
      state: details.state,
      origin: details.origin,
      ...(timestamp && { timestamp }),
    });
    noteActivity(session);
  }

  return { onMessage, onConnectorMessage };
}

function textOf(card: AgentMessage & { text?: unknown; output?: unknown; result?: unknown }): string {
  // Empty strings are passed over too: without content, a text of "Hi" is shown. Anything that is
  // not a string ends up as JSON, in the last resort the whole card.
  const text = card.content || card.text || card.output;
  if (typeof text === 'string') return text;
  return JSON.stringify(text ?? card.result ?? card);
}
