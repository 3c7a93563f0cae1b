const KEY = 'vantrel.openChat';

/** Which conversation is open, for a reload of this window, and for the next one that is opened. */
export function rememberOpenChat(sessionId: string): void {
  for (const storage of storages()) storage.setItem(KEY, sessionId);
}

export function recallOpenChat(): string | null {
  for (const storage of storages()) {
    const sessionId = storage.getItem(KEY);
    if (sessionId) return sessionId;
  }
  return null;
}

/** None where the browser forbids them. */
function storages(): Storage[] {
  try {
    return [sessionStorage, localStorage];
  } catch {
    return [];
  }
}
