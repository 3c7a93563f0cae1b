/*
 * Turns the steps of a job into the records that buildGraph draws, either from what is stored or
 * from the form being edited. Both ways share one function for the title, description and agent
 * name, and differ in how they find the targets of reviews. Names are looked up in the board and
 * plandecks stores during the call, so Pinia must be active by then.
 */
import type { StepSummary } from '../../../server/shared/records/jobs.ts';
import { translate as t } from '../../shared/i18n.ts';
import { agentName } from '../../shared/names/agents.ts';
import { useBoardStore } from '../../shared/stores/board.ts';
import { usePlandecksStore } from '../../shared/stores/plandecks.ts';
import type { StepDraft } from '../editor/draft.ts';
import { findTarget, kindOf, readTransitions } from '../steps.ts';
import type { GraphStep } from './buildGraph.ts';

/** The steps of a job; only while it runs do they say which one is worked on. */
export function drawStored(steps: StepSummary[], isRunning: boolean): GraphStep[] {
  return steps.map((step, at) => ({
    ...looksOf({ ...step, kind: kindOf(step.stepType) }, at),
    id: step.id,
    isRunning: isRunning && step.status === 'in-progress',
    targets: Object.entries(readTransitions(step.transitions)).flatMap(([verdict, target]) => {
      // Stored targets may be positions or node ids. They are turned into step ids, as buildGraph
      // compares them with the id of the next step; those that match no step get no arrow.
      const found = findTarget(steps, target);
      return found ? [[verdict, found.id] as [string, string]] : [];
    }),
  }));
}

/** The steps as they are being written. */
export function drawDrafts(steps: StepDraft[]): GraphStep[] {
  // Drafts already name their targets by key, so comparing is enough. It also drops verdicts that
  // are still empty.
  const isThere = ([, target]: [string, string]) => steps.some(({ key }) => key === target);
  return steps.map((step, at) => {
    const targets: [string, string][] = [
      ['pass', step.pass],
      ['fail', step.fail],
    ];
    return { ...looksOf(step, at), id: step.key, isRunning: false, targets: targets.filter(isThere) };
  });
}

type Looks = Pick<GraphStep, 'title' | 'kind' | 'description' | 'agentName'>;
type Described = Pick<StepSummary, 'title' | 'description' | 'agent' | 'plandeckId'> &
  Pick<StepDraft, 'kind'>;

function looksOf({ title, description, agent, plandeckId, kind }: Described, at: number): Looks {
  // A title of digits alone counts as none: "12" on the first step gives way to the card name or
  // to the label with n = 1, while "3a" stays.
  const isNamed = title.trim() && !/^\d+$/.test(title.trim());
  const card = kind === 'plandeck' ? cardName(plandeckId) : '';
  return {
    title: (isNamed && title.trim()) || card || t('board.step.label', { n: at + 1 }),
    kind,
    description: description ?? '',
    agentName: agentName(useBoardStore().agents, agent) || t('board.misc.unspecified'),
  };
}

export function cardName(plandeckId: string | null): string {
  // A card that is not in the store, or has no name, is shown by its id.
  return usePlandecksStore().plandecks.find(({ id }) => id === plandeckId)?.name || plandeckId || '';
}
