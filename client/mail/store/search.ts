export interface MailFilters {
  unread: boolean;
  attachments: boolean;
  starred: boolean;
}

/** What the user has typed and the filters that are on, in the words of the backend's search. */
export function buildMailSearchQuery(query: string, { unread, attachments, starred }: MailFilters): string {
  const parts = [query, unread && 'is:unread', attachments && 'has:attachment', starred && 'is:starred'];
  return parts.filter(Boolean).join(' ');
}
