/** A path of this computer. */
export const isLocalPath = (address: string): boolean => /^(?:\/(?!\/)|[a-z]:[\\/])/i.test(address);

/** Whether an address is the workbench's own; its backend answers to each of these names, whichever the page has. */
export function isBackend({ hostname, port }: URL): boolean {
  const isLocal = ['localhost', '127.0.0.1'].includes(hostname);
  return port === location.port && (isLocal || hostname === location.hostname);
}

/** Null for what isn't encoded as addresses are. */
export function decode(address: string): string | null {
  try {
    return decodeURIComponent(address);
  } catch {
    return null;
  }
}
