/** How a server can be reached. */
export const TRANSPORTS = ['stdio', 'sse', 'http'];
