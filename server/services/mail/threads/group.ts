import { idOf } from '../ids.ts';
import { answersBySubject } from './bySubject.ts';

export interface ThreadedMessage {
  id: string;
  messageKey: string;
  rfcMessageId: string | null;
  /** The message ids that it cites. */
  references: string[];
  subject: string;
  date: string;
  /** Whom an answer goes to, and who has got the message: addresses in lower case. */
  authors: string[];
  recipients: string[];
  /** The thread that it has belonged to so far. */
  threadId: string | null;
}

export interface Thread<Message> {
  id: string;
  /** By date; the first one has begun it. */
  messages: Message[];
}

/** Puts the messages of an account, given by date, into threads: each answer with what it answers. */
export function groupMessages<Message extends ThreadedMessage>(
  accountId: string,
  messages: Message[],
): Thread<Message>[] {
  const groups = joinMessages(messages);
  const ids = nameGroups(accountId, groups);
  return groups.map((group, index) => ({ id: ids[index]!, messages: group }));
}

function joinMessages<Message extends ThreadedMessage>(messages: Message[]): Message[][] {
  const parents = messages.map((_, index) => index);
  const rootOf = (index: number): number => {
    let root = index;
    while (parents[root] !== root) {
      parents[root] = parents[parents[root]!]!;
      root = parents[root]!;
    }
    return root;
  };
  // The earlier message stays the root, so that groups come out by date.
  const join = (a: number, b: number) => {
    const [first, second] = [rootOf(a), rootOf(b)].sort((x, y) => x - y) as [number, number];
    parents[second] = first;
  };

  const byMessageId = new Map(
    messages.flatMap(({ rfcMessageId }, index) =>
      rfcMessageId ? [[rfcMessageId.toLowerCase(), index]] : [],
    ),
  );
  const firstToCite = new Map<string, number>();
  const findAnswered = answersBySubject(messages);
  for (const [index, { references }] of messages.entries()) {
    for (const reference of references) {
      const id = reference.toLowerCase();
      const cited = byMessageId.get(id);
      if (cited !== undefined) join(index, cited);
      const first = firstToCite.get(id);
      if (first === undefined) firstToCite.set(id, index);
      else join(index, first);
    }
    const answered = findAnswered(index);
    if (answered !== undefined) join(index, answered);
  }
  return [...Map.groupBy(messages, (_, index) => rootOf(index)).values()];
}

/** A thread keeps its id when it grows. Where one has fallen apart, its earliest part does. */
function nameGroups(accountId: string, groups: ThreadedMessage[][]): string[] {
  const taken = new Set<string>();
  const take = (id: string | null | undefined): string | null => {
    if (!id || taken.has(id)) return null;
    taken.add(id);
    return id;
  };
  const kept = groups.map(group => take(group.find(message => message.threadId)?.threadId));
  return groups.map((group, index) => {
    const { messageKey } = group[0]!;
    return (
      kept[index] ??
      take(idOf('thread', accountId, messageKey)) ??
      // Another part has kept the id that this one's first message once gave.
      idOf('thread', accountId, messageKey, 'again')
    );
  });
}
