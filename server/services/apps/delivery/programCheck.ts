/*
 * Runs one component once in the given data folder and then, if the check names a file, looks for
 * it and for the text it should contain. Errors from the run and from reading the file both end as
 * a failed stage with a code.
 */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { messageOf } from '../../../shared/messageOf.ts';
import type { AppCheck, VerificationStage } from '../../../shared/records/apps.ts';
import type { Job } from '../../../shared/records/jobs.ts';
import { safeRelative } from '../declaration/index.ts';
import { runOneShot } from '../programs/index.ts';
import { stage } from './stage.ts';

/** Runs a program of the app, and looks at what it leaves in a folder that is there for this alone. */
export async function checkProgram(
  job: Job,
  { component = '', timeoutMs, expect }: AppCheck,
  dataDir: string,
): Promise<VerificationStage> {
  // Without a declared exit code the run is expected to end with 0.
  const { exitCode: expectedExitCode = 0, file, includes } = expect ?? {};
  try {
    const { runId, exitCode } = await runOneShot(job, component, { dataDir, timeoutMs, expectedExitCode });
    if (file !== undefined) {
      // Comes before the path is joined, so a rejected one is never looked up.
      if (!safeRelative(file)) return stage('failed', 'productPath');
      // Component 'report' with file 'out.csv' is looked for at components/report/out.csv in the
      // data folder.
      const product = join(dataDir, 'components', component, file);
      if (!existsSync(product)) return stage('failed', 'productMissing', undefined, { path: file });
      if (includes !== undefined && !readFileSync(product, 'utf8').includes(includes)) {
        return stage('failed', 'productWrong');
      }
    }
    return stage('passed', 'programPassed', { runId, exitCode, ...(file !== undefined && { file }) });
  } catch (error) {
    // An error's own code wins, such as EISDIR when the named file is a folder.
    const { code = 'ONE_SHOT_FAILED' } = error as { code?: string };
    return { status: 'failed', message: messageOf(error), details: { code } };
  }
}
