/** Stands for a stored key in answers of the API; an update that carries it keeps the stored key. */
export const MASK = '***';
