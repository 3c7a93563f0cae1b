import { type Edge, MarkerType, type Node } from '@vue-flow/core';
import type { StepType } from '../../../server/shared/records/jobs.ts';
import { translate as t } from '../../shared/i18n.ts';

/** A step as the graph draws it, whether it is stored or still being written. */
export interface GraphStep {
  id: string;
  title: string;
  kind: StepType;
  description: string;
  agentName: string;
  isRunning: boolean;
  /** The steps that follow a verdict, by their ids. */
  targets: [verdict: string, id: string][];
}

/** From the top of one card to the next. */
export const PITCH = 160;
export const CARD_WIDTH = 240;

/** The steps below each other, with arrows for their order and for where reviews lead. */
export function buildGraph(
  steps: GraphStep[],
  selectedId: string | null = null,
): { nodes: Node<GraphStep & { isSelected: boolean }>[]; edges: Edge[] } {
  const nodes = steps.map((step, at) => ({
    id: step.id,
    type: 'jobStep',
    position: { x: 0, y: at * PITCH },
    data: { ...step, isSelected: step.id === selectedId },
  }));
  const edges = steps.flatMap(({ id, targets }, at) => {
    const next = steps[at + 1]?.id;
    const jumps = targets.map(([verdict, target]) => jump(id, verdict, target, target === next));
    const leadsOn = !next || targets.some(([, target]) => target === next);
    return leadsOn ? jumps : [straight(id, next, 'order'), ...jumps];
  });
  return { nodes, edges };
}

function jump(source: string, verdict: string, target: string, isNext: boolean): Edge {
  if (verdict === 'pass') {
    const label = t('board.sidebar.pass');
    return isNext ? straight(source, target, 'pass', label) : bracket(source, target, 'pass', label);
  }
  return bracket(source, target, 'reject', verdict === 'fail' ? t('board.sidebar.fail') : verdict);
}

const COLOURS = {
  order: 'rgb(var(--c-slate-300))',
  pass: 'var(--color-success)',
  reject: 'var(--color-danger)',
};
type Look = keyof typeof COLOURS;

const arrow = (source: string, target: string, look: Look, label?: string) => ({
  id: `e-${source}-${label ?? look}`,
  source,
  target,
  label,
  class: `edge--${look}`,
  markerEnd: {
    type: MarkerType.Arrow,
    color: COLOURS[look],
    width: 16,
    height: 16,
    strokeWidth: 1.5,
    markerUnits: 'userSpaceOnUse',
  },
});

const straight = (source: string, target: string, look: Look, label?: string): Edge => ({
  ...arrow(source, target, look, label),
  type: 'smoothstep',
  labelShowBg: false,
});

/** Passing leads along the left side of the cards, rejecting along the right one. */
const bracket = (source: string, target: string, look: Look, label: string): Edge => ({
  ...arrow(source, target, look, label),
  type: 'bracket',
  animated: look === 'reject',
  data: { isLeft: look === 'pass' },
});
