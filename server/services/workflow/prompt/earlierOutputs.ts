/*
 * Turns what earlier steps have written into one prompt block. Outputs that exist go under
 * numbered headings and are joined by rules, then handed to the worker's adapter to be condensed.
 */
import type { StepRow } from '../../../shared/records/jobs.ts';
import type { Worker } from '../agents.ts';

/** What the steps before this one have written, summed up by the agent's own model. */
export async function earlierOutputsBlock(
  worker: Worker,
  earlier: Pick<StepRow, 'title' | 'output'>[],
): Promise<string> {
  // The number comes from the full list, before steps without output drop out: if only steps 1 and
  // 3 wrote something, the headings still say 1 and 3.
  const outputs = earlier.flatMap(({ title, output }, index) =>
    output ? [`## 第 ${index + 1} 步「${title}」的输出\n\n${output}`] : [],
  );
  if (outputs.length === 0) return '';
  const summary = await compactStepOutputs(worker, outputs.join('\n\n---\n\n'));
  return `\n---\n\n**前序步骤产出摘要（供你参考）：**\n\n${summary}\n\n---\n`;
}

/** Without a summary the agent reads everything. */
async function compactStepOutputs(
  { adapter, adapterName, agentId }: Worker,
  outputs: string,
): Promise<string> {
  if (!adapter?.compact) {
    console.log(`[Workflow] Adapter ${adapterName} does not support compact, using raw outputs`);
    return outputs;
  }
  console.log(`[Workflow] Compacting previous step outputs for ${agentId}`);
  try {
    // An empty summary counts as a failed one.
    return (await adapter.compact(agentId, outputs)).summary || outputs;
  } catch (error) {
    console.warn('[Workflow] Failed to compact step outputs:', (error as Error).message);
    return outputs;
  }
}
