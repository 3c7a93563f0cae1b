/*
 * Runs an app's declared http and process checks and condenses the outcomes into one stage. The
 * checks run one after another in declared order, each giving a result under its own id and kind.
 * The judging step is separate, so a caller can add results from elsewhere, such as the page's,
 * before all of them are weighed against the declarations.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { AppCheck, VerificationStage } from '../../../shared/records/apps.ts';
import type { Job } from '../../../shared/records/jobs.ts';
import { checksOf } from '../../../shared/rules/appChecks.ts';
import { checkService } from './httpCheck.ts';
import { checkProgram } from './programCheck.ts';
import { type CheckResult, stage } from './stage.ts';

/** Runs the checks that need no page. One that fails doesn't stop the others. */
export async function runBusinessChecks(job: Job): Promise<CheckResult[]> {
  const results: CheckResult[] = [];
  // All process checks of one run share this folder, which goes once the last of them is done.
  const dataDir = await mkdtemp(join(tmpdir(), 'vnxapp-business-checks-'));
  try {
    for (const check of checksOf(job.appMeta?.verification)) {
      const { id, kind } = check;
      // Other kinds leave no result here, so they count as missing unless the caller adds theirs.
      if (kind === 'http') results.push({ id, kind, ...(await checkService(job, check)) });
      if (kind === 'process') results.push({ id, kind, ...(await checkProgram(job, check, dataDir)) });
    }
    return results;
  } finally {
    await rm(dataDir, { recursive: true, force: true, maxRetries: 3 });
  }
}

/** What the results say about all checks that the app declares. */
export function judgeChecks(declared: AppCheck[], results: CheckResult[]): VerificationStage {
  if (declared.length === 0) return stage('not_applicable', 'noChecks');
  const failed = results.filter(({ status }) => status === 'failed');
  if (failed.length > 0) return stage('failed', 'checksFailed', failed);
  // Three declared checks with two passed results give 'checksMissing', not a pass.
  const isWhole = results.length >= declared.length && results.every(({ status }) => status === 'passed');
  return isWhole
    ? stage('passed', 'checksPassed', results)
    : stage('not_applicable', 'checksMissing', results);
}
