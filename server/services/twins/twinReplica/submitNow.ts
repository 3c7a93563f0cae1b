import { findConfirmedFact } from '../../../models/twins/facts.ts';
import type { AcceptedFact } from '../../../shared/records/twins.ts';
import { assertAcceptedFact, TwinProtocolError } from '../../../shared/twinProtocol/index.ts';
import { sendFact } from './company.ts';
import { type FactInput, makeFact } from './facts.ts';
import { ignore, pull } from './sync.ts';
import { requireTwin } from './twins.ts';

interface Submitted {
  factId: string;
  accepted: AcceptedFact;
  syncStatus: 'synced';
  /** Whether this device has taken the fact over by now. */
  synchronized: boolean;
}

/** Tells the company something that it must accept at once or not at all. */
export async function submitNow(twinId: string, input: FactInput): Promise<Submitted> {
  const fact = makeFact(twinId, input);
  const { factId } = fact;
  try {
    const accepted = assertAcceptedFact((await sendFact(fact)).fact);
    if (accepted.companyId !== requireTwin(twinId).companyId || accepted.twinId !== twinId) {
      throw new Error('接受事实的归属不匹配');
    }
    const synchronized = await pull(twinId).then(
      () => true,
      () => false,
    );
    return { factId, accepted, syncStatus: 'synced', synchronized };
  } catch (error) {
    if (error instanceof TwinProtocolError) throw error;
    // The answer may have been lost, and not the fact.
    await pull(twinId).catch(ignore);
    const confirmed = findConfirmedFact(twinId, factId);
    if (!confirmed) throw error;
    return { factId, accepted: assertAcceptedFact(confirmed), syncStatus: 'synced', synchronized: true };
  }
}
