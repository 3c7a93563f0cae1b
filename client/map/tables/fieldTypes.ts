import type { FieldType } from '../../../server/shared/records/tables.ts';
import { translate } from '../../shared/i18n.ts';

const NAMES: Record<FieldType, string> = {
  text: 'typeText',
  number: 'typeNumber',
  select: 'typeSelect',
  date: 'typeDate',
  file: 'typeFile',
  relation: 'typeRelation',
};

export const typeName = (type: FieldType): string => translate(`table.${NAMES[type]}`);
