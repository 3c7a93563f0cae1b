import type { AppCheck } from '../../../../server/shared/records/apps.ts';

export interface CheckResult {
  id: string;
  passed: boolean;
  message?: string;
}

export interface PageFindings {
  /** With which the server has answered; 0 when nobody knows. */
  status: number;
  checks: CheckResult[];
}

/** Runs in the page. */
const LOOK = `(checks => {
  const check = ({ id, selector, text, expect = {} }) => {
    try {
      const found = selector ? document.querySelector(selector) : document.body;
      const wanted = text || expect.includes || '';
      return { id, passed: expect.present === false ? !found : Boolean(found?.textContent.includes(wanted)) };
    } catch (error) {
      return { id, passed: false, message: error.message };
    }
  };
  const status = performance.getEntriesByType('navigation')[0]?.responseStatus ?? 0;
  return { value: { status, checks: checks.map(check) } };
})`;

/** Finds out how a page has loaded, and whether all is there that has to be. */
export async function checkPage(
  run: (script: string) => Promise<PageFindings>,
  checks: AppCheck[],
): Promise<PageFindings> {
  const own = checks.filter(({ kind }) => kind === 'ui');
  try {
    return await run(`${LOOK}(${JSON.stringify(own)})`);
  } catch (error) {
    const { message } = error as Error;
    return { status: 0, checks: own.map(({ id }) => ({ id, passed: false, message })) };
  }
}
