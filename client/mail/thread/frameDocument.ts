interface FrameOptions {
  isRemoteAllowed: boolean;
  /** Those of the page, as none of its styles reaches into the frame. */
  accent: string;
  font: string;
}

/** The document that a mail is shown in. It is white in both themes, as mails are written for that. */
export function frameDocument(body: string, { isRemoteAllowed, accent, font }: FrameOptions): string {
  const policy = [
    "default-src 'none'",
    `img-src data: blob:${isRemoteAllowed ? ' https: http:' : ''}`,
    "style-src 'unsafe-inline'",
    'font-src data:',
    ...['connect', 'media', 'object', 'frame'].map(kind => `${kind}-src 'none'`),
    "form-action 'none'",
    "base-uri 'none'",
  ].join('; ');
  return `<!doctype html><html><head><meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="${policy}">
<meta name="referrer" content="no-referrer">
<style>
html { background: #fff; color: #2f3238; }
body { margin: 0; padding: 16px; font: 14px/1.65 ${font}; overflow-wrap: break-word; overflow: hidden; }
body > :first-child { margin-top: 0; }
img { max-width: 100%; height: auto; }
img:not([src]) { color: #6b6f78; font-size: 12px; }
a { color: ${accent}; }
blockquote { margin: 8px 0; padding: 4px 12px; border-left: 3px solid #d5d7dc; color: #6b6f78; }
pre { white-space: pre-wrap; }
table { max-width: 100%; }
:focus-visible { outline: 2px solid ${accent}; outline-offset: 1px; }
</style></head><body>${body}</body></html>`;
}
