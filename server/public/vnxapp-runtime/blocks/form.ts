/*
 * Builds a form from the field descriptions in props and hands what was entered to the page. Each
 * control is kept beside its key in controls, so the same element is laid out by row and read at
 * submit. The values are put into the state before onSubmit is emitted, so that the page's action
 * can use them.
 */
import type { AppInput } from '../../../shared/records/apps.ts';
import { element } from '../element.ts';
import type { Factory } from '../state.ts';

type Control = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement;

/** Asks for values, with which the page then does something. */
export const Form: Factory = (body, props, { t, emit, setState }) => {
  const fields = (Array.isArray(props.fields) ? (props.fields as AppInput[]) : []).filter(
    field => field?.key,
  );
  // Has the same order as fields, which the layout below relies on when it finds a control by its
  // index.
  const controls = fields.map(field => [field.key, control(field, t('selectPlaceholder'))] as const);
  const submit = element(
    'button',
    { className: 'vnx-btn', type: 'submit' },
    String(props.submitLabel || t('submit')),
  );
  // What is required only says so: the page decides.
  const form = element(
    'form',
    { className: 'vnx-form', noValidate: true },
    ...fields.map((field, index) => row(field, controls[index]![1])),
    submit,
  );
  form.addEventListener('submit', event => {
    // Otherwise the browser would submit the form itself and leave the page.
    event.preventDefault();
    // Values are strings whatever the type of the field; if two fields share a key, the later one
    // wins.
    setState({ values: Object.fromEntries(controls.map(([key, { value }]) => [key, value])) });
    emit('onSubmit');
  });
  body.append(form);
  return { update() {} };
};

function row({ key, label, required }: AppInput, input: Control): HTMLElement {
  const name = element('span', { className: 'vnx-label' }, label || key);
  if (required === true) name.append(element('span', { className: 'vnx-required' }, '*'));
  // The label wraps its control, so a click on the name focuses it without any id.
  return element('label', {}, name, input);
}

/**
 * A type other than textarea or select gives a one-line text field.
 */
function control({ type, options, default: value }: AppInput, placeholder: string): Control {
  const made =
    type === 'textarea'
      ? element('textarea', { className: 'vnx-textarea', rows: 4 })
      : type === 'select'
        ? element('select', { className: 'vnx-select' }, new Option(placeholder, ''), ...choices(options))
        : element('input', { className: 'vnx-input', type: 'text' });
  // A default of 0 or false still counts and becomes '0' or 'false'. In a select, a default that
  // isn't among the options leaves nothing chosen.
  if (value !== undefined && value !== null && value !== '') made.value = String(value);
  return made;
}

const choices = (options: unknown): HTMLOptionElement[] =>
  Array.isArray(options) ? options.map(option => new Option(String(option), String(option))) : [];
