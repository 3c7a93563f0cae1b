/*
 * Shows how a workflow gets on by asking `vnx.workflowStatus` again and again. An answer that
 * differs from the last one drawn goes to `show`, which fills or hides elements that are made just
 * once. A change of status is then passed on to the page through `setState`, and the end of a run
 * through `emit`.
 */
import type { WorkflowState } from '../../../shared/records/appBridge.ts';
import { element } from '../element.ts';
import { miniMd } from '../miniMd.ts';
import type { Context, Factory } from '../state.ts';
import { icons } from './icons.ts';

const POLL_MS = 2000;

/** How far a workflow of the app is, and what came of it. */
export const WorkflowBoard: Factory = (body, props, context) => {
  const { vnx, emit, setState } = context;
  const line = element('div', { className: 'vnx-muted', role: 'status' });
  const bar = element('div', { className: 'vnx-progress', hidden: true }, element('i'));
  const steps = element('ul', { className: 'vnx-steps' });
  const output = element('div', { className: 'md-body vnx-output', hidden: true });
  const failure = element('div', { className: 'vnx-error-box', hidden: true });
  body.append(line, bar, steps, failure, output);
  let previous: string | undefined;
  let shown = '';

  function show(answer: WorkflowState): void {
    const { status, currentStep, totalSteps } = answer;
    line.textContent = describe(answer, context);
    bar.hidden = !totalSteps;
    // Without a total the divisor is 1, which avoids a division by zero while the bar is hidden;
    // step 2 of 3 gives 67%.
    (bar.firstChild as HTMLElement).style.width = `${Math.round((currentStep / (totalSteps || 1)) * 100)}%`;
    steps.replaceChildren(...(answer.steps ?? []).map(stepRow));
    failure.hidden = status !== 'failed' || !answer.error;
    failure.textContent = answer.error ?? '';
    const text = props.showOutput !== false && status === 'completed' ? (answer.output ?? '') : '';
    output.hidden = !text;
    // This is set as markup, which relies on `miniMd` escaping the text before it adds tags of its
    // own.
    output.innerHTML = miniMd(text);
  }

  async function poll(): Promise<void> {
    try {
      const answer: WorkflowState = await vnx.workflowStatus(
        props.workflow ? String(props.workflow) : undefined,
      );
      // What stands there unchanged may be read, or selected to be copied.
      const text = JSON.stringify(answer);
      if (text !== shown) show(answer);
      shown = text;
      const before = previous;
      previous = answer.status;
      // Before the first answer `before` is undefined, so a workflow that had already completed
      // when the page was opened fires no event.
      if (answer.status === 'completed' && before === 'running') emit('onCompleted');
      // Each `setState` resolves the templates of the page again, so it is called for a new status
      // and not at every poll.
      if (answer.status !== before) setState({ status: answer.status });
    } catch {
      // The next answer tells all of it.
    }
    // The wait begins when an answer or a failure is in, so two requests of this board never
    // overlap.
    setTimeout(poll, POLL_MS);
  }
  void poll();
  return { update() {} };
};

function describe(
  { status, currentStep, totalSteps, workflowConfigured }: WorkflowState,
  { t }: Context,
): string {
  if (workflowConfigured === false) return t('noWorkflow');
  const known = ['running', 'completed', 'failed', 'cancelled', 'idle'].includes(status);
  const label = known ? t(status) : String(status);
  return totalSteps ? `${label} · ${t('stepOf', { c: currentStep, t: totalSteps })}` : label;
}

function stepRow({ title, status }: { title: string; status: string }): HTMLElement {
  // Both words count as done: a step that is `completed` gets the classes `vnx-step completed
  // done`.
  const isDone = status === 'done' || status === 'completed';
  const kind = isDone ? 'done' : status;
  const mark = element('span', { className: 'vnx-step-icon' });
  if (kind === 'done' || kind === 'error') mark.innerHTML = icons[kind];
  const row = element('li', { className: `vnx-step ${status}` }, mark, element('span', {}, title ?? ''));
  row.classList.add(kind);
  return row;
}
