import type { RuntimeContext } from '../session/types.ts';
import { runMemberTurn } from './memberTurn.ts';
import type { Participant } from './speakingRules.ts';
import type { CrewOptions, CrewRosterEntry, MemberAnswer } from './types.ts';

/** Who tells in a discussion what nobody has said. */
export const NEWS = '系统';

/** Lets the participants speak in their order, each knowing what was said before; an interruption ends it. */
export async function runDiscussion(
  ctx: RuntimeContext,
  options: CrewOptions,
  participants: Participant[],
): Promise<void> {
  const { crew, roster, sessionId, signal } = options;
  for (const { agentId, focus } of participants) {
    if (signal.aborted) return;
    const member = roster.find(entry => entry.agentId === agentId)!;
    const task = `轮到你发言。你的角度：${focus || '自由发挥'}。请直接发言（不要再念出发言角度）。`;
    await speak(ctx, options, member, () =>
      runMemberTurn(ctx, options, {
        member,
        purpose: agentId,
        crewName: crew.name,
        messages: [...buildTranscript(ctx, sessionId), task],
      }),
    );
  }
}

/** A member's turn in the discussion, from the moment it is given the floor until what it said is reported. */
export async function speak(
  ctx: RuntimeContext,
  { sessionId, hooks }: CrewOptions,
  member: CrewRosterEntry,
  turn: () => Promise<MemberAnswer>,
): Promise<MemberAnswer> {
  const { agentId, name: agentName } = member;
  hooks.onStatus(agentId, 'busy');
  hooks.onAgentStart(member);
  const answer = await turn();
  if (answer.text) {
    const speech = { type: 'assistant/message', content: answer.text, agentId, agentName } as const;
    ctx.sessions.append(sessionId, speech);
  } else if (answer.failure) {
    const content = `${agentName}没能回答：${answer.failure.error}`;
    ctx.sessions.append(sessionId, { type: 'assistant/message', content, agentName: NEWS });
  }
  hooks.onAgentReply(member, answer);
  hooks.onStatus(agentId, 'idle');
  return answer;
}

/** The discussion as its members read it: `名字: 内容`. */
export function buildTranscript(ctx: RuntimeContext, sessionId: string): string[] {
  return ctx.sessions.events(sessionId).flatMap(event => {
    if (event.type === 'user/message') return `用户: ${event.content}`;
    if (event.type === 'assistant/message' && event.content) {
      return `${event.agentName || '成员'}: ${event.content}`;
    }
    return [];
  });
}
