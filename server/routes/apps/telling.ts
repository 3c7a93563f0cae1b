import { messageOf } from '../../shared/messageOf.ts';
import { Refusal } from '../../shared/refusal.ts';
import { storageCode } from '../../shared/storageCode.ts';

/**
 * Does something for which somebody has waited, and lets him read why it has failed, be it the disk's fault. `status` is for
 * all failures, or else for those that aren't refused.
 */
export async function telling<Result>(
  what: string,
  { status, always }: { status: number; always: boolean },
  work: () => Promise<Result>,
): Promise<Result> {
  try {
    return await work();
  } catch (error) {
    console.error(`${what}:`, messageOf(error));
    if (error instanceof Refusal && !always) throw error;
    const { code, details } = error instanceof Refusal ? error : { code: storageCode(error) };
    throw new Refusal(status, messageOf(error), { code, details, cause: error });
  }
}
