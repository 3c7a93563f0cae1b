import { expect, test, vi } from 'vitest';
import { resolveNextStep } from './nextStep.ts';

const steps = [
  { id: 'a', node_id: 'step-1', transitions: null },
  { id: 'b', node_id: 'step-2', transitions: '{"pass":"d","fail":"step-1"}' },
  { id: 'c', node_id: null, transitions: '{damaged' },
  { id: 'd', node_id: '2', transitions: null },
];

test.each([
  ['goes on in order', 1, {}, [2, 'advance']],
  ['follows the agent to a position', 1, { next: '3' }, [3, 'agentNext']],
  ['follows the agent to the first step that it can mean', 2, { next: '2' }, [2, 'agentNext']],
  ['goes on where the agent names no step', 1, { next: 'home' }, [2, 'advance']],
  ['passes a review', 2, { review: 'PASS' }, [4, 'transition']],
  ['fails a review', 2, { review: '驳回' }, [1, 'transition']],
  ['asks the agent before the review', 2, { review: 'pass', next: 'c' }, [3, 'agentNext']],
  ['goes on after a verdict that says nothing', 2, { review: 'fine' }, [3, 'advance']],
  ['goes on where the transitions are damaged', 3, { review: 'pass' }, [4, 'advance']],
  ['ends behind the last step', 4, { review: 'pass' }, null],
  ['ends a job without steps', 5, {}, null],
] as const)('%s', (_, position, reply, next) => {
  vi.spyOn(console, 'warn').mockReturnValue();
  expect(resolveNextStep(steps, position, { isWorkflow: true, ...reply })).toEqual(
    next && { position: next[0], reason: next[1] },
  );
});
