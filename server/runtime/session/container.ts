/*
 * Holds the listeners and the pending clean-ups of one runtime context in two collections that the
 * returned functions share. `on` registers through `effect`, so its disposer takes back that
 * listener, and `dispose` undoes whatever is still pending. `raise` and `approve` go through the
 * listeners of a name in the order they were added.
 */
import type { ContextEvents, ContextListeners, Disposer, RuntimeContext } from './types.ts';

export type Container = Pick<RuntimeContext, 'on' | 'raise' | 'approve' | 'effect' | 'dispose'>;

/** Events, the approval hook, and what has to be undone when a runtime context goes. */
export function createContainer(): Container {
  const listeners = new Map<string, Set<unknown>>();
  const disposers = new Set<Disposer>();

  function listenersOf<Name extends keyof ContextListeners>(name: Name): Set<ContextListeners[Name]> {
    const found = listeners.get(name) ?? new Set();
    listeners.set(name, found);
    return found as Set<ContextListeners[Name]>;
  }

  function effect(setUp: () => Disposer): Disposer {
    const undo = setUp();
    const dispose = () => {
      // `delete` answers true the first time only, so a second call, or a later `dispose` of the
      // whole container, doesn't undo twice.
      if (disposers.delete(dispose)) undo();
    };
    disposers.add(dispose);
    return dispose;
  }

  return {
    effect,
    dispose: () => {
      for (const dispose of disposers) dispose();
    },
    on: (name, listener) =>
      effect(() => {
        listenersOf(name).add(listener);
        return () => listenersOf(name).delete(listener);
      }),
    // A turn never depends on who listens: a listener that fails is reported and passed over.
    raise: <Name extends keyof ContextEvents>(name: Name, payload: ContextEvents[Name]) => {
      for (const listener of listenersOf(name)) {
        try {
          (listener as (payload: ContextEvents[Name]) => void)(payload);
        } catch (error) {
          console.error(`[agentLoop] A listener of ${name} failed:`, error);
        }
      }
    },
    approve: async (...call) => {
      for (const ask of listenersOf('tool/approve')) {
        const verdict = await ask(...call);
        // The first verdict ends the round, and later listeners aren't asked; without one the
        // answer is undefined.
        if (verdict) return verdict;
      }
    },
  };
}
