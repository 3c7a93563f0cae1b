import { shallowRef } from 'vue';

export type ToastType = 'success' | 'error' | 'warning' | 'info';

export interface ToastEntry {
  id: number;
  type: ToastType;
  message: string;
}

const DURATION_MS = 3000;
const ERROR_DURATION_MS = 4000;

const toasts = shallowRef<ToastEntry[]>([]);
let nextId = 0;

function add(type: ToastType, message: string, duration: number): void {
  const id = nextId++;
  toasts.value = [...toasts.value, { id, type, message }];
  if (duration > 0) setTimeout(() => removeToast(id), duration);
}

function removeToast(id: number): void {
  toasts.value = toasts.value.filter(entry => entry.id !== id);
}

/** Short notices in the corner of the page. A duration of 0 keeps a notice until the user closes it. */
const toast = Object.assign((message: string, duration = DURATION_MS) => add('info', message, duration), {
  success: (message: string, duration = DURATION_MS) => add('success', message, duration),
  warn: (message: string, duration = DURATION_MS) => add('warning', message, duration),
  info: (message: string, duration = DURATION_MS) => add('info', message, duration),
  error: (message: string, duration = 0) => add('error', message, duration || ERROR_DURATION_MS),
});

export function useToast() {
  return { toasts, toast, removeToast };
}
