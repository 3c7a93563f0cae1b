/**
 * English texts for uploads and contents that are refused; the limits are written into the
 * sentences, so a changed limit needs a changed text.
 */
export default {
  uploadTooLarge: 'File size exceeds the 20MB limit',
  uploadFailed: 'Upload failed. Please try again',
  payloadTooLarge:
    'Content exceeds the 25MB limit. Please split it and retry (save long text as a KB doc first).',
};
