import { isRecord } from '../../shared/isRecord.ts';
import { detectMentions, managerOf } from './roster.ts';
import type { ConvergenceMode, CrewRosterEntry } from './types.ts';

/** What happens after a message of the user. */
export type CrewDecision =
  /** One member answers. */
  | ({ action: 'direct'; reason: string } & Participant)
  /** Several speak, one after another. */
  | { action: 'discuss'; participants: Participant[]; reason: string }
  /** The manager brings the discussion to its end. */
  | { action: 'propose'; mode: ConvergenceMode; reason: string };

export interface Participant {
  agentId: string;
  /** From which side the member looks at the matter; empty when it is free to choose. */
  focus: string;
}

interface Situation {
  roster: CrewRosterEntry[];
  userMessage: string;
  /** Whether the user was asked if a plan shall become a workflow. */
  isPlanProposed: boolean;
}

const ASKS_EVERYONE = /每个人|全员|各位|大家都|轮流|依次|都发言|都谈谈/;
const ASKS_FOR_PLAN = /方案|计划|规划|执行|开始做|workflow/i;
const ASKS_FOR_SUMMARY = /总结|小结|汇总|梳理/;

/**
 * Turns what the manager's model proposes into what the crew's rules allow: the model chooses whether the
 * discussion goes on and who looks at what, but who speaks follows from the user's words and the roster.
 */
export function applySpeakingRules(
  proposal: Record<string, unknown>,
  { roster, userMessage: message, isPlanProposed }: Situation,
): CrewDecision {
  const mentioned = detectMentions(roster, message);
  const isFree = (member: CrewRosterEntry) => member.isManager || member.speakMode !== 'mention';
  const free = roster.filter(isFree).map(({ agentId }) => agentId);
  const wantsPlan = ASKS_FOR_PLAN.test(message);

  if (mentioned.length === 0 && free.length > 0 && ASKS_EVERYONE.test(message) && !wantsPlan) {
    return letSpeak(free, () => '', 'explicit-all-speak');
  }

  const reason = String(proposal['reason'] ?? '');
  if (proposal['action'] === 'propose') {
    const { mode } = proposal;
    // A plan becomes final only after the user has seen it.
    const isAgreed = mode === 'plan-final' && isPlanProposed;
    if (mode === 'plan' || mode === 'summary' || isAgreed) return { action: 'propose', mode, reason };
    const wantsSummary = ASKS_FOR_SUMMARY.test(message) && !wantsPlan;
    return { action: 'propose', mode: wantsSummary ? 'summary' : 'plan', reason };
  }

  const focus = focusOf(proposal['participants']);
  const speakers = mentioned.length > 0 ? mentioned : free;
  return letSpeak(
    speakers.length > 0 ? speakers : [managerOf(roster).agentId],
    agentId => focus.get(agentId) || (mentioned.length > 0 ? '回应用户的点名' : ''),
    reason,
  );
}

function letSpeak(agentIds: string[], focusFor: (agentId: string) => string, reason: string): CrewDecision {
  const participants = agentIds.map(agentId => ({ agentId, focus: focusFor(agentId) }));
  const [first, ...others] = participants;
  return others.length > 0
    ? { action: 'discuss', participants, reason }
    : { action: 'direct', ...first!, reason };
}

function focusOf(participants: unknown): Map<unknown, string> {
  const named = Array.isArray(participants) ? participants.filter(isRecord) : [];
  return new Map(named.map(({ agentId, focus }) => [agentId, String(focus ?? '')]));
}
