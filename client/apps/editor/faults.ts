/*
 * Checks a draft step by step and answers with the first fault as translated text, or null when it
 * can be saved. Title, workflows, field keys and web entry come first; only a composed page goes
 * on to have pending text parsed and its blocks checked. A call can therefore change the
 * container, not just read it.
 */
import { translate as t } from '../../shared/i18n.ts';
import { faultOfPage, hasKeyFault, unbindForms } from './page.ts';
import { readPage } from './settings/readPage.ts';
import { typeLabel } from './useBlocks.ts';
import type { Container } from './useContainer.ts';

interface Fault {
  text: string;
  /** It is mended in the first step. */
  isBasic?: boolean;
}

/** What keeps the draft from being saved. What was written as the text of its page becomes the page first. */
export function faultOf(container: Container): Fault | null {
  const draft = container.draft!;
  const fault = (key: string, params: object = {}) => ({ text: t(`apps.editor.${key}`, { ...params }) });
  if (!draft.title.trim()) return { ...fault('titleRequired'), isBasic: true };
  if (draft.kind === 'none' && container.workflows.length === 0) return fault('workflowsRequired');
  if (draft.kind === 'none' && hasKeyFault(draft.inputs)) return fault('issueFieldKey');
  if (draft.kind === 'web' && !draft.web.entry.trim()) return fault('entryRequired');
  if (draft.kind !== 'composed') return null;

  // Text that can't be read stays pending and leaves the old page as it is.
  if (container.jsonText !== null) {
    const { page, fault: msg } = readPage(container.jsonText);
    if (!page) return fault('jsonInvalid', { msg });
    draft.page = page;
    container.jsonText = null;
  }
  const found = faultOfPage(draft.page);
  if (found) return fault(found.text, { layout: found.type, comp: typeLabel(found.type) });
  if (container.workflows.length === 0) unbindForms(draft.page);
  return null;
}
