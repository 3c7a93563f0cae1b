/** What the page of an app can ask for, by the permission that the app must declare for it. */
export const OPERATIONS = {
  pickDirectory: 'localDirectory',
  restoreDirectory: 'localDirectory',
  listPickedDirectory: 'localDirectory',
  readPickedFile: 'localDirectory',
  releaseDirectory: 'localDirectory',
  saveAs: 'saveAs',
  clipboardReadImage: 'clipboardImageRead',
  clipboardWriteImage: 'clipboardImageWrite',
} as const;

export type Operation = keyof typeof OPERATIONS;
export type Args = Record<string, unknown>;

/** One document of an app's page, as the page of the workbench tells them apart. */
export interface Caller {
  appId: string;
  /** Of the page that asks, and the document. */
  owner: string;
}

const SIGNS = /^[\w.:-]+$/;

export const isId = (value: unknown, maxLength: number): value is string =>
  typeof value === 'string' && value.length <= maxLength && SIGNS.test(value);
