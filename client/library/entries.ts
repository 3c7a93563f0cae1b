import { File, FileText, FileX, Image, Presentation, Sheet } from '@lucide/vue';
import type { EntryMetadata, LibraryEntry, LibraryHit } from '../../server/shared/records/libraries.ts';
import { readStoredTime } from '../../server/shared/rules/localTime.ts';
import { clientI18n } from '../shared/i18n.ts';

const TITLE_CHARS = 40;

type AnyEntry = Pick<LibraryEntry | LibraryHit, 'id' | 'contentSummary' | 'metadata'>;

/** What an entry is called: by its title, else as its file. */
export function titleOf({ id, contentSummary, metadata }: AnyEntry): string {
  const { title, filename } = metadata ?? {};
  if (title && typeof title === 'string') return title;
  if (filename && typeof filename === 'string') return fileNameOf(filename);
  return contentSummary?.slice(0, TITLE_CHARS).trim() || id;
}

/** Where files were searched, the keys of the metadata are in camel case. */
export const isPicture = ({ metadata }: Pick<AnyEntry, 'metadata'>): boolean =>
  metadata?.media_type === 'image' || (metadata as Record<string, unknown> | null)?.mediaType === 'image';

export function iconOf(entry: LibraryEntry) {
  if (entry.metadata?.index_failed) return FileX;
  if (isPicture(entry)) return Image;
  const kind = /\.(\w+)$/.exec(entry.sourcePath ?? '')?.[1]?.toLowerCase() ?? '';
  if (['xlsx', 'xls', 'csv'].includes(kind)) return Sheet;
  if (kind === 'pptx') return Presentation;
  return kind ? FileText : File;
}

/** Why there is nothing but the name of a file; empty when it could be read. */
export function unreadReason({ metadata }: Pick<AnyEntry, 'metadata'>): string {
  const reason = (metadata as EntryMetadata | null)?.index_failed?.reason;
  return reason ? clientI18n.global.t(`library.unread.${reason}`) : '';
}

/** A moment in local time; the year stands there when it's another one. */
export function timeLabel(stored: string | null | undefined): string {
  const date = readStoredTime(stored);
  if (!date) return '-';
  const year = date.getFullYear() === new Date().getFullYear() ? undefined : 'numeric';
  const form = { year, month: 'short', day: 'numeric', hour: '2-digit', minute: '2-digit', hourCycle: 'h23' };
  return date.toLocaleString(clientI18n.global.locale.value, form as Intl.DateTimeFormatOptions);
}

/** The path of an uploaded file begins with the folder of its batch. */
export const fileNameOf = (path: string): string => path.split(/[/\\]/).at(-1) || path;
