/*
 * Carries out what a page wants done at the events of its blocks. execAction resolves the wanted
 * action and branches by its name: to the bridge in window.vnx, to another block through
 * instances, or to the browser. Granted permissions are merged into initPayload, where a later
 * openUrl looks them up. Workflows and permission requests run on without the caller waiting.
 */
import { errorBox } from './element.ts';
import { type Action, initPayload, instances, type Props, resolveDeep } from './state.ts';
import { t } from './texts.ts';

/** Blocks whose workflow is being started: a second click means the same. */
const starting = new WeakSet<HTMLElement>();

/** Does what the page wants done at an event of a block. */
export function execAction(wanted: unknown, block: HTMLElement): void {
  // Anything but an object is ignored without a word, and so is an unknown action name, as the
  // switch has no default.
  if (typeof wanted !== 'object' || wanted === null) return;
  const action = resolveDeep(wanted as Action);
  switch (action.action) {
    case 'runWorkflow':
      void runWorkflow(action, block);
      break;
    case 'chat':
      instances.get(action.target)?.sendMessage?.(action.message ?? '');
      break;
    case 'setProps':
      setProps(action.component, action.props);
      break;
    case 'openUrl':
      if (initPayload.permissions?.network) window.open(action.url, '_blank', 'noopener');
      else console.warn(`[vnxapp] openUrl 被拒绝：${t('noPermission')}`);
      break;
    case 'requestPermission':
      void requestPermission(action.permission ?? {});
  }
}

async function runWorkflow(
  { inputs, target }: Extract<Action, { action: 'runWorkflow' }>,
  block: HTMLElement,
): Promise<void> {
  if (starting.has(block)) return;
  starting.add(block);
  // Takes away the error of the last attempt, but only one directly in this block, not in a block
  // nested inside it.
  block.querySelector(':scope > .vnx-error-box')?.remove();
  try {
    await window.vnx!.runWorkflow(inputs ?? {}, target || undefined);
  } catch (error) {
    console.error('[vnxapp] runWorkflow:', error);
    // Where the user has asked for it.
    block.append(errorBox((error as Error).message));
  } finally {
    // Runs after a failure too; otherwise the block could never start a workflow again.
    starting.delete(block);
  }
}

function setProps(id: string, props: Props = {}): void {
  const instance = instances.get(id);
  if (!instance) return;
  // Props that the action doesn't name are kept: { a: 1, b: 2 } with { b: 3 } becomes { a: 1, b: 3
  // }.
  instance.rawProps = { ...instance.rawProps, ...props };
  instance.update?.(resolveDeep(instance.rawProps));
}

async function requestPermission(permission: Props): Promise<void> {
  // A request that fails counts as one that was refused.
  const answer = await window.vnx!.requestPermission(permission).catch(() => null);
  if (answer?.granted !== true) return;
  initPayload.permissions = { ...initPayload.permissions, ...permission } as typeof initPayload.permissions;
}
