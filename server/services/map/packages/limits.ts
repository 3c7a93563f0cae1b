export const FORMAT = 'vantrel-business-twin';
export const FORMAT_VERSION = 1;

/** Of a whole package, packed and unpacked. */
export const MAX_PACKAGE_BYTES = 256 * 1024 ** 2;
/** Manifest and structure are read at once, while everything else in the backend waits. */
export const MAX_TEXT_BYTES = 8 * 1024 ** 2;
export const MAX_EXAMPLE_BYTES = 25 * 1024 ** 2;
export const MAX_EXAMPLES = 50;

/** What names something in a package. */
export const LOGICAL_KEY = /^[A-Za-z0-9][A-Za-z0-9._-]{0,127}$/;
