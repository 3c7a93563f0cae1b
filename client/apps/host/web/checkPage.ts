import type { AppCheck } from '../../../../server/shared/records/apps.ts';

export interface CheckResult {
  id: string;
  passed: boolean;
  message?: string;
}

/** Finds out in the page whether all is there that has to be. */
const LOOK = `(checks => ({
  value: checks.map(({ id, selector, text, expect = {} }) => {
    try {
      const found = selector ? document.querySelector(selector) : document.body;
      const wanted = text || expect.includes || '';
      return { id, passed: expect.present === false ? !found : Boolean(found?.textContent.includes(wanted)) };
    } catch (error) {
      return { id, passed: false, message: error.message };
    }
  }),
}))`;

export async function checkPage(
  run: (script: string) => Promise<CheckResult[]>,
  checks: AppCheck[],
): Promise<CheckResult[]> {
  const own = checks.filter(({ kind }) => kind === 'ui');
  if (own.length === 0) return [];
  try {
    return await run(`${LOOK}(${JSON.stringify(own)})`);
  } catch (error) {
    const { message } = error as Error;
    return own.map(({ id }) => ({ id, passed: false, message }));
  }
}
