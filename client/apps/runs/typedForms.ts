import { reactive } from 'vue';
import type { TypedForm } from '../../shared/apps/form.ts';

const forms = reactive(new Map<string, TypedForm>());

/** What the user has typed into the form of an app; it is still there when they come back from the list. */
export function typedForm(appId: string): TypedForm {
  if (!forms.has(appId)) forms.set(appId, { values: {}, alias: '' });
  return forms.get(appId)!;
}
