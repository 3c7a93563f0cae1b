/** Content tokens of one embedded text: what the model reads, less its own marks for the beginning and the end. */
export const TEXT_TOKEN_BUDGET = 510;

/** The width and height in which pictures are looked at. */
export const PICTURE_SIZE = 224;

/** The red, green and blue of each pixel of a picture of that size, a byte each. */
export type Picture = Uint8Array;
