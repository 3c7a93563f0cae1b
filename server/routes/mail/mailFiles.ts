/*
 * Adds an upload route and a download route to the router it is given. An upload passes
 * `readForm`, which holds the file in memory and turns form errors into refusals, and is then
 * registered in the mail store. A download looks up the attachment's row and path and sends the
 * file under headers that make the browser save it.
 */
import type { RequestHandler, Router } from 'express';
import { t } from '../../i18n/index.ts';
import { formReader } from '../../middleware/formReader.ts';
import { attachmentPath, MAX_UPLOAD_BYTES, mailService, registerUpload } from '../../services/mail/index.ts';
import { Refusal } from '../../shared/refusal.ts';

/** Files of drafts on their way in, and received attachments on their way out. */
export function setupMailFileRoutes(routes: Router): void {
  routes.post('/uploads', readForm, async ({ file }, res) => {
    const { store } = mailService();
    // A form without a file goes on as zero bytes with no name or type, and `registerUpload`
    // decides about it.
    const bytes = file?.buffer ?? Buffer.alloc(0);
    const upload = await registerUpload(store, { name: file?.originalname, mimeType: file?.mimetype, bytes });
    res.json({ success: true, attachment: upload });
  });

  routes.get('/attachments/:id', (req, res, next) => {
    const { path, row } = attachmentPath(mailService().store, req.params.id);
    // The sender has chosen name and type: whatever they are, the file is saved and never shown.
    const isType = /^[\w.+-]+\/[\w.+-]+$/.test(row.mime_type);
    res.setHeader('Content-Type', isType ? row.mime_type : 'application/octet-stream');
    // `encodeURIComponent` throws on a lone surrogate, so `toWellFormed` replaces those first.
    // `é.txt` becomes `%C3%A9.txt`.
    const name = encodeURIComponent(row.filename.toWellFormed());
    res.setHeader('Content-Disposition', `attachment; filename*=UTF-8''${name}`);
    res.setHeader('X-Content-Type-Options', 'nosniff');
    res.setHeader('Content-Security-Policy', "default-src 'none'; sandbox");
    res.setHeader('Cache-Control', 'private, no-store');
    const options = { dotfiles: 'allow', cacheControl: false, etag: false, lastModified: false } as const;
    res.sendFile(path, options, error => {
      // Once headers are out, the status can no longer change, so a later error, such as a broken
      // connection, is dropped.
      if (error && !res.headersSent) next(error);
    });
  });
}

const form = formReader(
  forms => forms.single('file'),
  ({ memoryStorage }) => ({ storage: memoryStorage(), limits: { fileSize: MAX_UPLOAD_BYTES, files: 1 } }),
);

const readForm: RequestHandler = (req, res, next) =>
  form(req, res, (error?: unknown) => {
    if (!error) return next();
    const isTooLarge = (error as { code?: unknown }).code === 'LIMIT_FILE_SIZE';
    next(new Refusal(400, t(`mail.upload.${isTooLarge ? 'tooLarge' : 'badForm'}`)));
  });
