import { isRecord } from '../../shared/isRecord.ts';

/** The plan between `[PLAN]` and `[/PLAN]` in a reply; null when there is none that a workflow can be made from. */
export function extractPlanBlock(reply: string): Record<string, unknown> | null {
  const start = reply.indexOf('[PLAN]');
  const end = reply.indexOf('[/PLAN]');
  if (start < 0 || end < start) return null;
  // Some models fence the JSON or say a word about it.
  const text = reply.slice(start + '[PLAN]'.length, end);
  const json = text.slice(text.indexOf('{'), text.lastIndexOf('}') + 1);
  try {
    const plan: unknown = JSON.parse(json);
    const isValid = isRecord(plan) && plan['title'] && Array.isArray(plan['steps']) && plan['steps'].length;
    return isValid ? (plan as Record<string, unknown>) : null;
  } catch {
    return null;
  }
}
