import type { AppCheck, PageFinding } from '../../../../server/shared/records/apps.ts';
import { findOnPage } from '../../../../server/shared/rules/appChecks.ts';
import { lookForAll } from '../lookForAll.ts';

export interface PageFindings {
  /** With which the server has answered; 0 when nobody knows. */
  status: number;
  checks: PageFinding[];
}

/** Runs in the page. */
const LOOK = `(checks => {
  const status = performance.getEntriesByType('navigation')[0]?.responseStatus ?? 0;
  return { value: { status, checks: (${findOnPage})(document, checks) } };
})`;

/** Finds out how a page has loaded, and whether all is there that has to be. */
export async function checkPage(
  run: (script: string) => Promise<PageFindings>,
  wanted: AppCheck[],
): Promise<PageFindings> {
  let status = 0;
  const checks = await lookForAll(wanted, async () => {
    const findings = await run(`${LOOK}(${JSON.stringify(wanted)})`);
    status = findings.status;
    return findings.checks;
  });
  return { status, checks };
}
