import { Archive, Folder, Inbox, Send, SquarePen, Trash2 } from '@lucide/vue';
import type { Component } from 'vue';
import type { MailFolder, SpecialUse } from '../../../server/shared/records/mail.ts';
import { translate as t } from '../../shared/i18n.ts';

export type FolderKind =
  | 'inbox'
  | 'serverDrafts'
  | 'drafts'
  | 'sent'
  | 'junk'
  | 'archive'
  | 'allMail'
  | 'trash'
  | 'conversationHistory'
  | 'custom';

const BY_USE: Record<SpecialUse, FolderKind> = {
  '\\Inbox': 'inbox',
  '\\Drafts': 'serverDrafts',
  '\\Sent': 'sent',
  '\\Junk': 'junk',
  '\\Archive': 'archive',
  '\\All': 'allMail',
  '\\Trash': 'trash',
};

/** Of servers that don't say what a folder is for. */
const BY_NAME = new Map<string, FolderKind>(
  Object.entries({
    inbox: 'inbox',
    drafts: 'drafts',
    sent: 'sent',
    'sent items': 'sent',
    'sent messages': 'sent',
    junk: 'junk',
    'junk email': 'junk',
    spam: 'junk',
    archive: 'archive',
    'all mail': 'allMail',
    trash: 'trash',
    'deleted items': 'trash',
    'deleted messages': 'trash',
    'conversation history': 'conversationHistory',
  }),
);

const ICONS: Partial<Record<FolderKind, Component>> = {
  inbox: Inbox,
  serverDrafts: SquarePen,
  drafts: SquarePen,
  sent: Send,
  archive: Archive,
  allMail: Archive,
  trash: Trash2,
};

type NamedFolder = Pick<MailFolder, 'name' | 'specialUse'>;

export function folderKind({ name, specialUse }: NamedFolder): FolderKind {
  const known = specialUse && BY_USE[specialUse];
  return known || BY_NAME.get(name.trim().toLowerCase()) || 'custom';
}

/** Folders that every mailbox has are named in the user's language. */
export function folderName(folder: NamedFolder): string {
  const kind = folderKind(folder);
  return kind === 'custom' ? folder.name : t(`mail.folderNames.${kind}`);
}

export const folderIcon = (folder: NamedFolder): Component => ICONS[folderKind(folder)] ?? Folder;
