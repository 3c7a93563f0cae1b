import type { Plandeck } from '../../shared/records/plandecks.ts';
import { Refusal } from '../../shared/refusal.ts';
import {
  type CardGap,
  changePlandeckMd,
  findGaps,
  parsePlandeckMd,
} from '../../shared/rules/plandeckMarkdown/index.ts';
import {
  beginPlandeck,
  generateNextPlandeckId,
  mergeMarkdown,
  plandeckExists,
  readNewest,
  writeWithMarkdown,
} from '../../storage/plandecks/index.ts';
import { refuseInUse } from './remove.ts';

interface ImportOptions {
  /** Puts the new card in the place of one with the same id. */
  replace?: boolean;
  /** It is the same card in a newer form: the jobs that follow it go on with that. */
  renew?: boolean;
}

/** Makes a card of a Markdown text; one without an id gets the next free one. */
export function importPlandeck(
  markdown: string,
  { replace = false, renew = false }: ImportOptions = {},
): Plandeck {
  const card = parsePlandeckMd(markdown);
  const gaps = findGaps(card).map(describeGap);
  if (gaps.length > 0) throw new Refusal(422, `导入失败：${gaps.join('；')}`, { code: 'VALIDATION_ERROR' });

  const { id } = card;
  if (id && plandeckExists(id)) {
    if (renew) return writeWithMarkdown(mergeMarkdown(readNewest(id), markdown), markdown);
    if (!replace) {
      const details = { existingId: id };
      throw new Refusal(409, `ID 为 "${id}" 的 Plandeck 已存在`, { code: 'ID_EXISTS', details });
    }
    refuseInUse(id);
  }
  const begun = beginPlandeck({ ...card, id: id || generateNextPlandeckId() });
  return writeWithMarkdown(begun, changePlandeckMd(markdown, card, begun));
}

/** The page has words of its own for these. */
function describeGap(gap: CardGap): string {
  if (gap.type === 'name') return '缺少卡片名称（name）';
  if (gap.type === 'steps') return '缺少执行步骤（workflow 至少包含 1 个步骤）';
  return `第 ${gap.step} 个执行步骤缺少名称`;
}
