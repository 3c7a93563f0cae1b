/*
 * Carries documents to the company's templates and back. Publishing reads a stored document whole
 * and posts its text along with its attachments in base64; importing unpacks the same shape into a
 * new local document. On import, an answer other than 200 goes back to the caller as it came,
 * while a template of another type throws a Refusal.
 */
import { isRecord } from '../../../shared/isRecord.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { assetType } from '../../../shared/rules/files/assetTypes.ts';
import { addWholeDocument, readWholeDocument } from '../../knowledge/index.ts';
import { proxyToCompanyServer, type RelayAnswer, templatePath } from './relay.ts';

/** Offers a document to the whole company, with its pictures. */
export async function publishDocument(id: string): Promise<RelayAnswer> {
  // Single dots are fine, but not two in a row: v1.2 passes, while a/b, a..b and a lone dot get
  // 400.
  if (!/^[\w.-]+$/.test(id) || id === '.' || id.includes('..')) throw new Refusal(400, 'Invalid docId');
  const doc = await readWholeDocument(id);
  if (!doc) throw new Refusal(404, 'Document not found');
  const assets = doc.assets.map(({ filename, content }) => ({
    filename,
    mimeType: assetType(filename),
    data: content.toString('base64'),
  }));
  return proxyToCompanyServer('/api/templates', 'POST', {
    type: 'doc',
    name: doc.title,
    description: `Published from Vantrel doc: ${id}`,
    content_md: doc.content,
    content_json: { assets },
  });
}

/** Makes a document of a template; or answers what the company says in its place. */
export async function importDocument(
  templateId: string,
): Promise<{ refused: RelayAnswer } | { id: string; title: string }> {
  const answer = await proxyToCompanyServer(templatePath(templateId));
  if (answer.status !== 200) return { refused: answer };
  const body = isRecord(answer.body) ? answer.body : {};
  // The template may lie under its own name or be the body itself; a body that is no record has
  // become {} and fails the type check below.
  const template = isRecord(body.template) ? body.template : body;
  if (template.type !== 'doc') {
    throw new Refusal(400, 'Not a document template', { code: 'NOT_A_DOCUMENT_TEMPLATE' });
  }
  const title = String(template.name ?? '').trim();
  // Anything but text counts as empty, and an empty document titled Plan then starts with the
  // heading # Plan.
  const content = typeof template.content_md === 'string' ? template.content_md : '';
  const id = await addWholeDocument({
    title,
    content: content || `# ${title}\n\n`,
    assets: attachmentsIn(template.content_json),
  });
  return { id, title };
}

/** The company keeps them as an object or as its text. */
function attachmentsIn(content: unknown): { filename: string; content: Buffer }[] {
  const { assets } = isRecord(content) ? content : parse(content);
  if (!Array.isArray(assets)) return [];
  return assets.filter(isRecord).flatMap(({ filename, data }) => {
    // An entry lacking a name or data is left out, and the rest still gets imported.
    const isWhole = typeof filename === 'string' && filename && typeof data === 'string' && data;
    return isWhole ? [{ filename, content: Buffer.from(data, 'base64') }] : [];
  });
}

/**
 * A missing value turns into the text undefined, which is no JSON, and so ends as {} like other
 * unreadable text.
 */
function parse(text: unknown): Record<string, unknown> {
  try {
    const value: unknown = JSON.parse(String(text));
    return isRecord(value) ? value : {};
  } catch {
    return {};
  }
}
