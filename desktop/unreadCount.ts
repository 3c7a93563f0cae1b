/** What a page may call a number of messages, as one that can be shown. */
export const unreadCount = (count: unknown): number => Math.max(Number(count) || 0, 0);
