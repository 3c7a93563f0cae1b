/*
 * Holds the version a package states against what can be read here and what its contents need.
 */
import type { Report } from '../faults.ts';
import { isV5Ui } from '../manifest/ui.ts';
import { isV5Runtime } from '../manifest/version.ts';

export const FORMAT = 'vantrel-app';
export const SUPPORTED_FORMAT_VERSION = 5;

export type Warn = (key: string, params?: Record<string, unknown>) => void;

/** Checks that the package says what it is, and that this workbench can read what it holds. */
export function checkFormat(
  { format, formatVersion: version, ui, runtime, verification }: Record<string, unknown>,
  supported = SUPPORTED_FORMAT_VERSION,
  report: Report,
  warn: Warn,
): void {
  const at = 'manifest.formatVersion';
  const isNewForm = isV5Ui(ui) || isV5Runtime(runtime) || Boolean(verification);
  // A missing version becomes NaN, which is below no limit, so it is reported only as no whole
  // number. Null needs its own test, as `Number(null)` is 0.
  const isBelow = (limit: number) => version !== null && Number(version) < limit;
  if (format !== FORMAT) report('manifest.format', 'oneOf', { choices: `"${FORMAT}"` });
  if (!Number.isInteger(version)) report(at, 'wholeNumber');
  else if (Number(version) > supported) {
    // With 5 supported, version 6 is an error if the package has programs or other new parts, and
    // otherwise only a warning.
    if (runtime) report(at, 'newerPrograms', { version, supported });
    else if (isNewForm) report(at, 'newerPage', { version, supported });
    else warn('newerFormat', { version, supported });
  }
  // The higher need goes first: version 3 with a new-form page gets one fault, not two.
  if (isNewForm && isBelow(5)) report(at, 'needsVersion5');
  else if (runtime && isBelow(4)) report(at, 'needsVersion4');
}
