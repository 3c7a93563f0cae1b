export const kilobytes = (bytes: number): string => `${Math.ceil(bytes / 1024)} KB`;

/** Senders choose the names of files; not every system takes each of them. */
export const safeFilename = (name: string): string => name.replace(/[\\/:*?"<>|]/g, '_');
