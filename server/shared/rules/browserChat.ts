/** Whether a chat can have a browser: its id names the folder in which that keeps its logins. */
export const canHaveBrowser = (chatId: unknown): chatId is string =>
  typeof chatId === 'string' && /^(p2p|crew)-[A-Za-z0-9][A-Za-z0-9:_-]{0,180}$/.test(chatId);

/** How a browser failure is named, on its way from the page to the agent. */
export const isFailureCode = (code: unknown): code is string =>
  typeof code === 'string' && /^[A-Z][A-Z0-9_]{0,60}$/.test(code);
