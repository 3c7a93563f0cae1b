/*
 * Feeds resolveNextStep a short list of steps and a reply, and checks which position comes out and
 * for what reason. The table covers the ways that lead to a step. The two tests after it cover a
 * verdict that can't be read, a target that is gone, and the end of the list. Nothing is stored or
 * sent, so plain objects with the fields that the function reads are enough.
 */
import { expect, test, vi } from 'vitest';
import { resolveNextStep } from './nextStep.ts';

const step = { step_type: 'task', status: 'pending', node_id: null, transitions: null, output: null };
const review = { ...step, step_type: 'review' };
/**
 * The node of d is '2', which is also the position of b. A reference '2' could mean either, and
 * the earlier step wins: b at position 2.
 */
const steps = [
  { ...step, id: 'a', node_id: 'step-1' },
  { ...review, id: 'b', node_id: 'step-2', transitions: '{"pass":"d","fail":"step-1"}' },
  { ...step, id: 'c', transitions: '{damaged' },
  { ...step, id: 'd', node_id: '2' },
];

test.each([
  ['goes on in order', 1, {}, [2, 'advance']],
  ['follows the agent to a position', 1, { next: '**3**' }, [3, 'agentNext']],
  ['follows the agent to the first step that it can mean', 2, { next: '2' }, [2, 'agentNext']],
  ['goes on where the agent names no step', 1, { next: 'home' }, [2, 'advance']],
  ['passes a review', 2, { review: 'PASS' }, [4, 'transition']],
  ['fails a review', 2, { review: '驳回，需要修改' }, [1, 'transition']],
  ['asks the agent before the review', 2, { review: 'pass', next: 'c' }, [3, 'agentNext']],
  ['goes on where the transitions are damaged', 3, { review: 'pass' }, [4, 'advance']],
] as const)('%s', (_, position, reply, [next, reason]) => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const way = resolveNextStep(steps, position, { isWorkflow: true, ...reply });
  expect(way).toEqual({ type: 'step', position: next, reason });
});

test('lets no work pass whose review says nothing clear, or leads to a step that is gone', () => {
  const read = (review: string, transitions = '{"pass":"d","fail":"gone"}') => {
    const changed = steps.with(1, { ...steps[1]!, transitions });
    return resolveNextStep(changed, 2, { isWorkflow: true, review, next: 'home' });
  };
  expect(read('fine')).toEqual({ type: 'unclear' });
  expect(read('驳回')).toEqual({ type: 'lost', verdict: 'fail' });
  // Without a way for a failure, an unread verdict can't hide a rejection, so the run simply goes
  // on from 2 to 3.
  expect(read('fine', '{"pass":"d"}')).toEqual({ type: 'step', position: 3, reason: 'advance' });
});

test('ends behind the last step, and passes over what the user has settled but not over the work of agents', () => {
  const from = (position: number, ...settled: { status: string; output: string }[]) =>
    resolveNextStep([steps[0]!, ...settled.map(how => ({ ...step, id: 'x', ...how }))], position, {
      isWorkflow: true,
    });
  const skipped = { status: 'skipped', output: 'Skipped by user' };
  const byHand = { status: 'completed', output: 'I did it' };
  const byAgent = { status: 'completed', output: 'Done\n[WORKFLOW job-1 step-4]\nstatus: complete' };
  expect(from(1)).toEqual({ type: 'end' });
  expect(from(1, skipped, byHand)).toEqual({ type: 'end' });
  // The user has settled positions 2 and 3. The output at 4 holds a workflow marker, which shows
  // the work of an agent, so the run stops there.
  expect(from(1, skipped, byHand, byAgent)).toEqual({ type: 'step', position: 4, reason: 'advance' });
});
