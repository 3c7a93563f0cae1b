import { shallowRef } from 'vue';

export type ToastType = 'success' | 'error' | 'warning' | 'info';

export interface ToastEntry {
  id: number;
  type: ToastType;
  message: string;
  /** What the user can do about it. */
  action?: ToastAction;
}

export interface ToastAction {
  label: string;
  run: () => unknown;
}

const DURATION_MS = 3000;
const ERROR_DURATION_MS = 4000;

const toasts = shallowRef<ToastEntry[]>([]);
let nextId = 0;

/** A notice that is still there isn't told twice: it stays longer. Calling what is answered takes it back. */
function add(type: ToastType, message: string, duration: number, action?: ToastAction): () => void {
  const id = nextId++;
  const others = toasts.value.filter(entry => entry.type !== type || entry.message !== message);
  toasts.value = [...others, { id, type, message, action }];
  const takeBack = () => removeToast(id);
  if (duration > 0) setTimeout(takeBack, duration);
  return takeBack;
}

function removeToast(id: number): void {
  toasts.value = toasts.value.filter(entry => entry.id !== id);
}

/** For work in a form: calling what is answered takes back the errors told since, as they concern it no longer. */
export function followErrors(): () => void {
  const first = nextId;
  return () => {
    toasts.value = toasts.value.filter(({ id, type }) => id < first || type !== 'error');
  };
}

/** Short notices at the top of the page. A duration of 0 keeps a notice until the user closes it. */
const toast = Object.assign(
  (message: string, duration = DURATION_MS) => void add('info', message, duration),
  {
    success: (message: string, duration = DURATION_MS) => void add('success', message, duration),
    warn: (message: string, duration = DURATION_MS) => void add('warning', message, duration),
    info: (message: string, duration = DURATION_MS) => void add('info', message, duration),
    error: (message: string, duration = 0) => void add('error', message, duration || ERROR_DURATION_MS),
    /** An error that the user can do something about: it stays until they have decided. */
    offer: (message: string, action: ToastAction) => void add('error', message, 0, action),
    /** Leads to a question, until the answered function is called. */
    ask: (message: string, action: ToastAction) => add('warning', message, 0, action),
    /** Stays as long as what it tells goes on, until the answered function is called. */
    hold: (message: string) => add('info', message, 0),
  },
);

export function useToast() {
  return { toasts, toast, removeToast };
}
