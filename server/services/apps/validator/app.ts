/*
 * Checks an app's identity and form inputs, and reports each fault with the path of the value
 * instead of stopping at the first. Only an `app` that isn't a record ends the check early, as it
 * has no members to read.
 */
import { isRecord } from '../../../shared/isRecord.ts';
import { isFilled } from '../../../shared/isText.ts';
import { INPUT_TYPES } from '../../../shared/rules/appForms.ts';
import type { Report } from '../faults.ts';
import { isPackageId } from './values.ts';

/** Checks the name of the app and the fields of its form. */
export function checkApp(app: unknown, report: Report): void {
  if (!isRecord(app)) {
    report('manifest.app', 'object');
    return;
  }
  if (!isPackageId(app.id)) report('manifest.app.id', 'packageId');
  if (!isFilled(app.title)) report('manifest.app.title', 'required');
  const { inputs } = app;
  if (inputs !== undefined && !Array.isArray(inputs)) report('manifest.app.inputs', 'list');
  // Inputs that are missing or no list count as empty here, so the loop can't fail on them.
  for (const [index, input] of (Array.isArray(inputs) ? inputs : []).entries()) {
    const at = `manifest.app.inputs[${index}]`;
    // An entry that isn't a record becomes an empty one, and is reported as having no key.
    const { key, type } = isRecord(input) ? input : {};
    if (!isFilled(key)) report(at, 'noKey');
    else if (type !== undefined && !INPUT_TYPES.some(name => name === type)) {
      report(`${at}.type`, 'oneOf', { choices: INPUT_TYPES.join(' | ') });
    }
  }
}
