import { getExecution } from '../../../models/jobExecutions.ts';
import type { ExecutionContext } from '../../../shared/records/jobs.ts';

/** What a run was started with; its record keeps it, so that a retry after a restart still knows. */
export interface RunValues {
  executionId: string;
  /** What the user said; `{input}` stands for it. */
  input: string;
  /** `{{key}}` stands for the value of that name. */
  vars: Record<string, unknown>;
  context: ExecutionContext | null;
}

export function runValues(executionId: string): RunValues {
  const execution = getExecution(executionId);
  const context = execution?.context ?? null;
  return { executionId, input: execution?.input_summary ?? '', vars: context?.vars ?? {}, context };
}

/** Placeholders without a value stay as they are written. */
export function applyJobVars(text: string, vars: Record<string, unknown>): string {
  return Object.entries(vars)
    .filter(([, value]) => value !== null && value !== undefined)
    .reduce((filled, [key, value]) => filled.replaceAll(`{{${key}}}`, () => String(value)), text);
}

/** The run's last words are read by a program, which needs these members. */
export function outputContractBlock(context: ExecutionContext | null): string {
  const fields = context?.outputFields ?? [];
  if (fields.length === 0) return '';
  const names = fields.map(field => `\`${field}\``).join('、');
  return `\n---\n\n【最终产出约定】请先输出一个 JSON 对象（可放在 \`\`\`json 代码块中），必须包含这些顶层字段：${names}。不要在 JSON 前添加解释；JSON 之后仍需按下方要求附工作流完成标记。\n`;
}
