/*
 * Deletes a card's files, but only while no job step refers to it. The check stands on its own
 * because an import that replaces a card needs it too.
 */
import { findStepsOfPlandeck } from '../../models/plandeckSteps.ts';
import { Refusal } from '../../shared/refusal.ts';
import { removePlandeckFiles } from '../../storage/plandecks/index.ts';
import { requirePlandeck } from './change.ts';

export function deletePlandeck(id: string): void {
  requirePlandeck(id);
  refuseInUse(id);
  if (!removePlandeckFiles(id)) throw new Error(`Plandeck ${id} 删除未完全完成，请刷新后重试`);
  console.log(`[Plandeck] Deleted ${id}`);
}

/** Jobs would run on without the work that the card describes. */
export function refuseInUse(id: string): void {
  const steps = findStepsOfPlandeck(id);
  if (steps.length === 0) return;
  // Jobs may share a title, so each is named once; steps without one still count in the number.
  const titles = new Set(steps.map(({ jobTitle }) => jobTitle).filter(Boolean));
  const jobs = [...titles].join('、') || '未知工作';
  throw new Refusal(
    400,
    `无法删除该 Plandeck：它已被 ${steps.length} 个工作步骤引用（涉及工作：${jobs}）。请先解绑相关工作步骤。`,
    { code: 'PLANDECK_IN_USE', details: { count: steps.length, jobs } },
  );
}
