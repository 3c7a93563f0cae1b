/*
 * Goes through the declared workflows in order, reporting at most one fault for each: its shape,
 * its alias, a repetition, or a missing file.
 */
import { join } from 'node:path';
import { isRecord } from '../../../shared/isRecord.ts';
import { isText } from '../../../shared/isText.ts';
import { WORKFLOW_ALIAS } from '../../../shared/rules/appForms.ts';
import { statOf } from '../disk/fileFacts.ts';
import type { Report } from '../faults.ts';

/** Checks the names of the workflows, and that each has its file in the folder when there is one. */
export function checkWorkflows(
  { workflows, ui }: Record<string, unknown>,
  folder: string | undefined,
  report: Report,
): void {
  if (workflows === undefined) return;
  const at = 'manifest.workflows';
  if (!Array.isArray(workflows)) {
    report(at, 'list');
    return;
  }
  const aliases = new Set<string>();
  for (const [index, workflow] of workflows.entries()) {
    const place = `${at}[${index}]`;
    // False when the entry is no record; the first branch below catches that case.
    const alias = isRecord(workflow) && workflow.alias;
    if (!isRecord(workflow)) report(place, 'object');
    else if (!isText(alias) || !WORKFLOW_ALIAS.test(alias)) report(place, 'alias');
    else if (aliases.has(alias)) report(place, 'repeatedAlias', { alias });
    else {
      // Only the first use of an alias gets here, so its file is looked up once.
      aliases.add(alias);
      const file = `workflows/${alias}.json`;
      if (folder && !statOf(join(folder, file))) report(place, 'notInPackage', { path: file });
    }
  }
  // Concerns an empty list only: a manifest without `workflows` has returned above, and an app
  // with a page may have none.
  if (workflows.length === 0 && !ui) report(at, 'formNeedsWorkflow');
}
