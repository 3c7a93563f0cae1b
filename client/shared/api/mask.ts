/** How the backend shows a stored key. */
export const MASK = '***';
