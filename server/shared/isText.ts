export const isText = (value: unknown): value is string => typeof value === 'string';

/** Whether it is a text in which something stands. */
export const isFilled = (value: unknown): value is string => isText(value) && value.trim() !== '';
