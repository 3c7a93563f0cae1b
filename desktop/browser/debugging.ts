import type { WebContents } from 'electron';
import type { ScriptAnswer } from '../../server/shared/rules/pageControl/index.ts';
import { BrowserActionError } from './failure.ts';

/** Says something to a page over its debugging protocol. */
// biome-ignore lint/suspicious/noExplicitAny: each command has an answer of its own
export type Send = (method: string, params?: object) => Promise<any>;

/**
 * Opens the protocol with a page once, for as long as the page lives. That also keeps the page from noticing that the user
 * writes elsewhere: lists that an agent has opened would close, or the page would have to take the keyboard from the user.
 */
export async function debug({ debugger: session }: WebContents): Promise<Send> {
  const send: Send = (method, params) => session.sendCommand(method, params);
  if (!session.isAttached()) {
    session.attach('1.3');
    await send('Emulation.setFocusEmulationEnabled', { enabled: true });
  }
  return send;
}

/** Runs a page-control script in the page. */
export async function runScript<Value>(send: Send, expression: string): Promise<Value> {
  const { result } = await send('Runtime.evaluate', { expression, returnByValue: true, awaitPromise: true });
  const answer: ScriptAnswer<Value> | undefined = result?.value;
  // On its way, an answer loses a value that is undefined.
  if (answer && !('error' in answer)) return answer.value;
  const { code, message } = answer?.error ?? { code: 'EXECUTION_FAILED', message: '浏览器动作执行失败' };
  throw new BrowserActionError(code, message.slice(0, 500));
}
