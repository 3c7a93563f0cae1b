/** Why an act was not done, with a code for programs. */
export class BrowserActionError extends Error {
  override name = 'BrowserActionError';
  readonly code: string;

  constructor(code: string, message: string) {
    super(message);
    this.code = code;
  }
}

const FAILED = '浏览器动作执行失败';

export type Envelope<Value> = { result: Value } | { error: { code: string; message: string } };

/** Failures go to the page as values: what is thrown across loses its code. */
export async function ipcResult<Value>(work: () => Promise<Value>): Promise<Envelope<Value>> {
  try {
    return { result: await work() };
  } catch (error) {
    if (error instanceof BrowserActionError) return { error: { code: error.code, message: error.message } };
    console.warn('[Browser] An act has failed:', error);
    return { error: { code: 'EXECUTION_FAILED', message: FAILED } };
  }
}
