import { nextTick } from 'vue';
import { translate as t } from '../i18n.ts';

type Control = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement;

/**
 * Marks the fields that break a rule which their form states, and leads to the first. A field that only the caller can
 * judge names its problem: `data-problem="headersInvalid"`. Answers what is wrong with a number out of its range; the
 * caller has words for the rest.
 */
export function showFaults(form: Element, problem?: string): string | undefined {
  const controls = [...form.querySelectorAll<Control>('input, textarea, select')];
  const wrong = controls.filter(
    control => isWrong(control) || (problem && control.dataset.problem === problem),
  );
  for (const control of controls) control.removeAttribute('aria-invalid');
  wrong.forEach(mark);
  const [first] = wrong;
  if (!first) return;
  void reveal(first);
  return isOutOfRange(first) ? describeRange(first as HTMLInputElement) : undefined;
}

const isWrong = (control: Control) => (control.required && !control.value.trim()) || isOutOfRange(control);
const isOutOfRange = ({ validity }: Control) =>
  validity.badInput || validity.rangeUnderflow || validity.rangeOverflow;

/** Until the field is right again. */
function mark(control: Control): void {
  control.setAttribute('aria-invalid', 'true');
  const check = () => {
    if (isWrong(control)) return;
    control.removeAttribute('aria-invalid');
    control.removeEventListener('input', check);
  };
  control.addEventListener('input', check);
}

/** A part of a form that is folded opens when it hears `reveal`. */
async function reveal(control: Control): Promise<void> {
  if (control.offsetParent === null) control.dispatchEvent(new Event('reveal', { bubbles: true }));
  await nextTick();
  control.focus();
}

function describeRange({ labels, min, max }: HTMLInputElement): string {
  const label = labels?.[0]?.firstChild?.textContent?.trim() ?? '';
  if (!min) return t('common.unreadable', { label });
  return t(max ? 'common.range' : 'common.atLeast', { label, min, max });
}
