import { useToast } from '../toast.ts';

/** Puts a text into the clipboard, and tells the user whether it is there: browsers may refuse. */
export async function copyText(text: string, told: { done: string; failed: string }): Promise<void> {
  const { toast } = useToast();
  try {
    await navigator.clipboard.writeText(text);
    toast.success(told.done);
  } catch {
    toast.error(told.failed);
  }
}
