/**
 * Rounds up, so 1 byte is 1 KB and 1025 bytes are 2 KB.
 */
export const kilobytes = (bytes: number): string => `${Math.ceil(bytes / 1024)} KB`;
