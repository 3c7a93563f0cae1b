import type { FieldType } from '../../../server/shared/records/tables.ts';
import { translate } from '../../shared/i18n.ts';

const NAMES: Record<string, string> = {
  text: 'typeText',
  number: 'typeNumber',
  select: 'typeSelect',
  date: 'typeDate',
  file: 'typeFile',
  relation: 'typeRelation',
} satisfies Record<FieldType, string>;

/** Tables of a team may have types that only newer workbenches know. */
export const typeName = (type: FieldType): string => (NAMES[type] ? translate(`table.${NAMES[type]}`) : type);
