import { shallowRef } from 'vue';

interface Status {
  text: string;
  isGood: boolean;
}

/** One line over the workspace about what has just happened; it stays until the user takes it away. */
export const mailStatus = shallowRef<Status | null>(null);

export function showStatus(text: string): void {
  mailStatus.value = { text, isGood: true };
}

export function showFailure(error: unknown): void {
  mailStatus.value = { text: (error as Error).message, isGood: false };
}
