/*
 * Plays a company's template service through one wildcard route, backed by a gallery object that
 * the test gets back. The route reads that object anew at each request, so a test can change
 * templates, packages or `script` while the server runs. Requests write to it too: posted
 * templates and import logs land in the arrays that the test looks at. A download also adds a
 * route to the company's storage, where the package itself is then fetched.
 */
import type { IncomingMessage, ServerResponse } from 'node:http';
import type { CompanyServer } from './companyServer.ts';

export interface Template {
  id: string;
  type: 'doc' | 'library' | 'agent' | 'plandeck' | 'workflow' | 'app';
  name: string;
  [member: string]: unknown;
}

export interface ScriptedGallery {
  templates: Template[];
  /** The package of each library, by the id of its template. */
  packages: Record<string, Buffer>;
  /** What was said to be imported, by whom. */
  imports: { id: string; instance_id?: string; [member: string]: unknown }[];
  /** Answers in the place of the gallery. */
  script: ((req: IncomingMessage, res: ServerResponse) => unknown) | null;
}

/** Lets a company offer templates, with the packages of libraries in its storage. */
export function offerTemplates(company: CompanyServer, templates: Template[] = []): ScriptedGallery {
  // Keeps the caller's own array, so a posted template shows up there too.
  const gallery: ScriptedGallery = { templates, packages: {}, imports: [], script: null };
  const answer = (res: ServerResponse, body: object, status = 200) =>
    res.writeHead(status, { 'Content-Type': 'application/json' }).end(JSON.stringify(body));
  company.routes['/api/templates*'] = (req, res, body) => {
    if (gallery.script) return gallery.script(req, res);
    const { pathname, searchParams } = new URL(req.url ?? '', 'http://company');
    // `/api/templates/t-1/download` gives `t-1` and `download`; the bare path gives neither.
    // Decoding after the split keeps an encoded slash inside the id.
    const [id, action] = pathname.split('/').slice(3).map(decodeURIComponent);
    const instance = searchParams.get('instance_id');
    // Without the parameter `instance` is null, which an entry lacking `instance_id` does not
    // equal, so such entries are not counted.
    const imports = gallery.imports.filter(entry => entry.instance_id === instance);
    if (id === undefined) {
      if (req.method === 'POST') {
        // With two templates there, the new one becomes `template-3`, unless the body brings an
        // id.
        const template = { id: `template-${gallery.templates.length + 1}`, ...JSON.parse(String(body)) };
        gallery.templates.push(template);
        return answer(res, { success: true, id: template.id }, 201);
      }
      const type = searchParams.get('type');
      return answer(res, { templates: gallery.templates.filter(each => !type || each.type === type) });
    }
    // Stands where an id would, so it must be handled before the search for a template, which
    // would answer 404.
    if (id === 'import-summary') {
      const counts = Object.groupBy(imports, entry => entry.id);
      const summary = Object.entries(counts).map(([key, entries]) => [key, { count: entries?.length }]);
      return answer(res, { success: true, imports: Object.fromEntries(summary) });
    }
    const template = gallery.templates.find(each => each.id === id);
    if (!template) return answer(res, { success: false, message: 'No such template' }, 404);
    switch (action) {
      case 'import-log':
        // The id of the path comes last and wins over one in the body.
        gallery.imports.push({ ...JSON.parse(String(body)), id });
        return answer(res, { success: true });
      case 'import-status':
        return answer(res, { success: true, count: imports.filter(entry => entry.id === id).length });
      case 'download':
        // The package is looked up when the file is fetched, not now, so one set in between is
        // still served.
        company.storage[`/${id}.vnxlib`] = (_req, file) => file.end(gallery.packages[id]);
        return answer(res, { success: true, url: `${company.storageUrl}/${id}.vnxlib` });
      default:
        return answer(res, { success: true, template });
    }
  };
  return gallery;
}
