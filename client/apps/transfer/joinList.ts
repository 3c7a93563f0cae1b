import { clientI18n } from '../../shared/i18n.ts';

/** Names in one text, as each language parts them. */
export const joinList = (names: string[]): string =>
  names.join(clientI18n.global.locale.value === 'zh-CN' ? '、' : ', ');
