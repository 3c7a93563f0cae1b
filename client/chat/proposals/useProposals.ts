import { computed, watch } from 'vue';
import { useNavigation } from '../../shared/stores/navigation.ts';
import { loadTools } from '../later.ts';
import type { ChatMessage, ChatSession } from '../store/records.ts';
import { isCardProposal } from './card.ts';
import { proposed } from './newest.ts';
import { splitPlan } from './plan.ts';

/** Offers what agents propose in the open conversation, once for each reply, and not over another screen. */
export function useProposals(session: () => ChatSession | undefined): void {
  const navigation = useNavigation();
  const offered = new WeakSet<ChatMessage>();
  /** A crew's reply gives way to another one that says the same: its plan would close and open again under the user's keys. */
  let lastPlan = '';
  /** One dialog after the other. */
  let offering = Promise.resolve();

  const offer = (
    kind: keyof typeof proposed,
    work: (tools: Awaited<ReturnType<typeof loadTools>>) => Promise<void>,
  ) => {
    const number = ++proposed[kind];
    offering = offering
      .then(async () => {
        const tools = await loadTools();
        if (number === proposed[kind]) await work(tools);
      })
      .catch(error => console.error(error));
  };

  // A plan is offered as soon as it is whole, a card when all is said.
  const shown = computed(() => (navigation.currentAppTab === 'chat' && session()?.messages) || []);
  const proposing = computed(() =>
    shown.value.filter(
      ({ isNew, isStreaming, text }) =>
        isNew && (text.includes('[/PLAN]') || (!isStreaming && isCardProposal(text))),
    ),
  );
  watch(proposing, replies => {
    const open = session();
    for (const reply of replies) {
      if (!open || offered.has(reply)) continue;
      offered.add(reply);
      const plan = splitPlan(reply.text)?.plan;
      if (plan) {
        const known = lastPlan;
        lastPlan = JSON.stringify([reply.taskId ?? reply.key, plan]);
        if (lastPlan !== known) offer('plan', tools => tools.offerPlan(open, plan));
      } else if (isCardProposal(reply.text)) offer('card', tools => tools.offerCard(open, reply));
    }
  });
}
