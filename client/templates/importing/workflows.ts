/*
 * Builds a job from a template, together with the cards that its steps refer to. The cards come
 * first, because each step needs the id that its card has here rather than the one in the
 * template. A card that can't be had doesn't stop the job: its step is created with an empty card
 * id, and a warning names it in place of the message of success.
 */
import type { StepType, Transitions } from '../../../server/shared/records/jobs.ts';
import { api } from '../../shared/api/index.ts';
import { translate as t } from '../../shared/i18n.ts';
import { agentName } from '../../shared/names/agents.ts';
import { sameAgentHere } from '../../shared/placeCard.ts';
import { useBoardStore } from '../../shared/stores/board.ts';
import { useToast } from '../../shared/toast.ts';
import { readTemplate, type Template, textOf } from '../template.ts';
import { importCard } from './cards.ts';

const READING_MS = 8000;

type Step = Record<string, unknown>;

/** Makes a job with all its steps, and the cards that these work by. */
export async function importWorkflow({ name, description, content }: Template): Promise<void> {
  const board = useBoardStore();
  // The fallback below is the first agent of the board, so the board must be up to date by then.
  await board.fetchAll();
  const own = sameAgentHere(content.agent);
  const agent = own || board.agents[0]?.id || '';
  const steps = Array.isArray(content.steps) ? (content.steps as Step[]) : [];
  const cards = await importCards(steps.map(cardOf));
  await board.createWholeJob(
    {
      title: textOf(content.title) || name,
      description: textOf(content.description) || description,
      type: (textOf(content.type) || 'one-time') as 'one-time',
      agent: agent || null,
    },
    steps.map((step, at) => ({
      // Reviews name other steps by their ids, or by their places.
      key: textOf(step.id) || String(at + 1),
      stepType: (textOf(step.stepType) || textOf(step.type) || 'task') as StepType,
      title: textOf(step.title),
      description: textOf(step.description),
      agent: sameAgentHere(step.agent) || agent,
      plandeckId: cards.get(cardOf(step)) ?? '',
      targets: targetsOf(step),
    })),
  );
  // Steps that never named a card don't count. If two steps name `x` and `y` and only `x` came in,
  // the second alone is listed.
  const lacking = steps.filter(step => cardOf(step) && !cards.has(cardOf(step)));
  if (lacking.length > 0) {
    const titles = lacking.map(({ title }) => textOf(title)).join(', ');
    useToast().toast.warn(t('templates.workflowLacksCards', { steps: titles }), READING_MS);
    return;
  }
  const agentShown = own ? '' : agentName(board.agents, agent);
  useToast().toast.success(
    t('templates.workflowImported', { agent: agentShown || t('templates.unspecifiedAgent') }),
    READING_MS,
  );
}

/**
 * Templates may spell this key either way; '' means that the step has no card.
 */
const cardOf = (step: Step): string => textOf(step.plandeckId) || textOf(step.plandeck_id);

/** The ids of the cards here, by those of their templates; without those that can't be had. */
async function importCards(templateIds: string[]): Promise<Map<string, string>> {
  const ids = new Map<string, string>();
  // Steps may share a card: the set imports it once, and the filter drops the steps without one.
  for (const id of new Set(templateIds.filter(Boolean))) {
    try {
      const { template } = await api.getTemplate(id);
      // No question is asked here: 'keep' is the answer for each card.
      const card = template && (await importCard(readTemplate(template), async () => 'keep'));
      if (card) ids.set(id, card.id);
    } catch (error) {
      console.error(`[ImportWorkflow] Failed to import plandeck template ${id}:`, error);
    }
  }
  return ids;
}

function targetsOf({ transitions, transitionsPass, transitionsFail }: Step): Transitions | undefined {
  // `typeof null` is 'object' too, so `given` can be null either way, and is read with `?.` below.
  const given = (typeof transitions === 'object' ? transitions : null) as Transitions | null;
  const pass = textOf(transitionsPass) || textOf(given?.pass);
  const fail = textOf(transitionsFail) || textOf(given?.fail);
  // With only `transitionsFail: 2` this gives `{ fail: '2' }`; an empty side leaves no key behind.
  return pass || fail ? { ...(pass && { pass }), ...(fail && { fail }) } : undefined;
}
