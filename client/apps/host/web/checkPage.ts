import type { PageFault } from '../../../../server/shared/records/appBridge.ts';
import type { AppCheck, PageFinding } from '../../../../server/shared/records/apps.ts';
import { findOnPage, isBlank } from '../../../../server/shared/rules/appChecks.ts';
import type { ViewEvent } from '../../../shared/platform/webView.ts';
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

export const seesNothing = (run: (script: string) => Promise<unknown>): Promise<boolean> =>
  run(`({ value: (${isBlank})(document) })`).then(
    answer => answer === true,
    () => false,
  );

/** What the console says when an error was caught by nobody, or a script is missing. */
export function faultIn({ message = '', sourceId = '' }: Partial<ViewEvent>): PageFault | null {
  if (/^Uncaught (?!.*ResizeObserver loop)/.test(message)) return { type: 'error', message, script: null };
  const isScript = /^Failed to load module script/.test(message) || /\.m?js(\?|$)/.test(sourceId);
  if (!/^Failed to load /.test(message) || !isScript) return null;
  return { type: 'missing', script: URL.parse(sourceId)?.pathname ?? '' };
}
