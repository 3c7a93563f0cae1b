/** Leads to the first required field that is still empty. */
export function focusMissingField(form: Element): void {
  const fields = [...form.querySelectorAll<HTMLInputElement>(':required')];
  fields.find(field => !field.value.trim())?.focus();
}
