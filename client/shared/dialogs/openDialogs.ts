import { type Component, markRaw, shallowReactive } from 'vue';

interface OpenDialog {
  id: number;
  component: Component;
  props: object;
  close: (answer?: unknown) => void;
}

/** The dialogs on the page, the top one last. */
export const openDialogs = shallowReactive<OpenDialog[]>([]);
let nextId = 0;

// biome-ignore lint/suspicious/noExplicitAny: stands for every component
type DialogComponent = abstract new (...args: any) => { $props: object };
type PropsOf<C extends DialogComponent> = InstanceType<C>['$props'];
/** What a dialog component wants to know when it is opened. */
export type DialogProps<C extends DialogComponent> = Omit<PropsOf<C>, 'onClose'>;
type AnswerOf<C extends DialogComponent> =
  PropsOf<C> extends { onClose?: (answer: infer Answer) => unknown } ? Answer : undefined;

/**
 * Shows a component as a dialog and waits until it emits `close`; resolves with what that event carries, or with
 * nothing when the user dismissed the dialog.
 */
export function openDialog<C extends DialogComponent>(
  component: C,
  props: DialogProps<C>,
): Promise<AnswerOf<C> | undefined> {
  return new Promise(resolve => {
    const id = nextId++;
    const close = (answer?: unknown) => {
      const at = openDialogs.findIndex(dialog => dialog.id === id);
      if (at >= 0) openDialogs.splice(at, 1);
      resolve(answer as AnswerOf<C>);
    };
    openDialogs.push({ id, component: markRaw(component) as unknown as Component, props, close });
  });
}
