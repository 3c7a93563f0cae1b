import { friendlyError, RequestError } from './api/request.ts';
import { useToast } from './toast.ts';

/**
 * The one road from an error to the user. Event handlers of components need no `try`: what they throw arrives
 * here by itself. Catch only where you can add something or must go on.
 */
export function showError(error: unknown): void {
  if (error instanceof DOMException && error.name === 'AbortError') return;
  const isExplained = error instanceof RequestError;
  if (!isExplained) console.error(error);
  useToast().toast.error(isExplained ? error.message : friendlyError(error as Error));
}
