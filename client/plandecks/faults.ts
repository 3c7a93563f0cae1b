import { translate as t } from '../shared/i18n.ts';

/** The backend has one language for it. */
const IN_USE =
  /^无法删除该 Plandeck：它已被 (\d+) 个工作步骤引用（涉及工作：(.*)）。请先解绑相关工作步骤。$/s;

/** Why a card can't go away or be replaced. */
export function explainFault({ message }: Error): string {
  const [, count, jobs] = IN_USE.exec(message) ?? [];
  return count ? t('plandeck.fault.inUse', { count, jobs }) : message;
}
