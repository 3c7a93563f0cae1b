import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';

export type Handler = (req: IncomingMessage, res: ServerResponse, body: Buffer) => unknown;

export interface CompanyServer {
  url: string;
  /** Another origin, where the company keeps large files. It takes nobody's credentials. */
  storageUrl: string;
  /** Who may ask; each on one installation. */
  members: Member[];
  /** What the server answers to members, by path; one that ends in `*` is for all below it. */
  routes: Record<string, Handler>;
  storage: Record<string, Handler>;
  /** The public brand images, by path, such as `/branding/icon.png`. */
  images: Record<string, Buffer>;
  /** Method and address of each request so far, refused ones too. */
  requests: string[];
  [Symbol.asyncDispose]: () => Promise<void>;
}

type Member = Pick<typeof MEMBER, 'member_id' | 'device_token'>;

export const MEMBER = {
  company_id: 'company-1',
  member_id: 'member-1',
  member_name: 'Ada',
  role: 'editor',
  device_token: 'token-of-this-device',
};

/** Lets a company offer a version of the application. The package comes from its storage, and without credentials. */
export function offerUpdate(company: CompanyServer, version: string, content: string): void {
  const name = `Vantrel-${version}.AppImage`;
  const sha512 = createHash('sha512').update(content).digest('base64');
  const manifest = { version, files: [{ url: `files/linux/${name}`, sha512, size: content.length }] };
  company.routes['/api/updates/latest-linux.yml'] = (_req, res) => res.end(JSON.stringify(manifest));
  company.routes[`/api/updates/files/linux/${name}`] = (_req, res) =>
    res.writeHead(302, { Location: `${company.storageUrl}/${name}` }).end();
  company.storage[`/${name}`] = ({ headers }, res) =>
    'x-member-id' in headers || 'x-instance-id' in headers ? res.writeHead(400).end() : res.end(content);
}

const SECRET_HEADERS = ['authorization', 'cookie', 'x-api-key', 'x-member-token', 'x-device-token'];

/** A scripted company server: it answers its member alone, and refuses secrets where they don't belong. */
export async function startCompanyServer(): Promise<CompanyServer> {
  const company: Omit<CompanyServer, 'url' | 'storageUrl'> = {
    members: [MEMBER],
    routes: {},
    storage: {},
    images: {},
    requests: [],
    [Symbol.asyncDispose]: async () => {
      await Promise.all([close(main), close(storage)]);
    },
  };
  const serve = (find: (req: IncomingMessage, path: string) => Handler | number) =>
    createServer(async (req, res) => {
      company.requests.push(`${req.method} ${req.url}`);
      const body = Buffer.concat(await Array.fromAsync(req));
      const found = find(req, new URL(req.url ?? '', 'http://company').pathname);
      if (typeof found === 'number') res.writeHead(found).end();
      else await found(req, res, body);
    });

  const main = serve((req, path) => {
    if (path.startsWith('/branding/')) return findImage(req, company.images[path]);
    if (!company.members.some(member => isFrom(member, req))) return 401;
    const below = Object.keys(company.routes).find(
      key => key.endsWith('*') && path.startsWith(key.slice(0, -1)),
    );
    return company.routes[path] ?? company.routes[below ?? ''] ?? 404;
  });
  const storage = serve((req, path) => (hasSecrets(req) ? 400 : (company.storage[path] ?? 404)));
  return { ...company, url: await open(main), storageUrl: await open(storage) };
}

function findImage(req: IncomingMessage, image: Buffer | undefined): Handler | number {
  if (hasSecrets(req) || req.method !== 'GET' || req.headers.accept !== 'image/png') return 400;
  return image ? (_req, res) => res.setHeader('Content-Type', 'image/png').end(image) : 404;
}

function isFrom({ device_token, member_id }: Member, { headers }: IncomingMessage): boolean {
  return (
    headers['x-device-token'] === device_token &&
    headers['x-member-id'] === member_id &&
    /^inst-\d+-[0-9a-z]{6}$/.test(String(headers['x-instance-id']))
  );
}

const hasSecrets = ({ headers }: IncomingMessage) => SECRET_HEADERS.some(name => name in headers);

async function open(server: Server): Promise<string> {
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

async function close(server: Server): Promise<void> {
  server.closeAllConnections();
  await new Promise(resolve => server.close(resolve));
}

/** A picture as far as its frame goes. */
export function png(width = 1, height = 1, bytes = 60): Buffer {
  const image = Buffer.alloc(bytes);
  Buffer.from([137, 80, 78, 71, 13, 10, 26, 10, 0, 0, 0, 13]).copy(image);
  image.write('IHDR', 12);
  image.writeUInt32BE(width, 16);
  image.writeUInt32BE(height, 20);
  image.write('IEND', bytes - 8);
  return image;
}
