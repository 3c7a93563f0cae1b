import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { BackendOptions, TestBackend } from './backend.ts';

/** Calls of the routes of mini apps, such as `ask('PUT /id/publish', {})`, and the files of an app. */
export function appCalls(backend: () => TestBackend) {
  /** The status and the body of the answer. */
  async function ask(call: string, body?: object): Promise<[number, any]> {
    const [method, path] = call.split(' ') as [string, string];
    const response = await backend().request(`/api/apps${path}`, { method, body });
    return [response.status, await response.json()];
  }
  const folderOf = (id: string) => join(backend().dataDir, 'app-data', id);
  return {
    ask,
    read: async (call: string, body?: object) => (await ask(call, body))[1],
    folderOf,
    write(id: string, name: string, content: string | Uint8Array): void {
      mkdirSync(dirname(join(folderOf(id), name)), { recursive: true });
      writeFileSync(join(folderOf(id), name), content);
    },
  };
}

/** Options for a workbench that shows mini apps. */
export function withApps(options: BackendOptions): BackendOptions {
  return {
    ...options,
    prepare(dataDir) {
      options.prepare?.(dataDir);
      const features = { lightApp: true, businessMap: true };
      mkdirSync(join(dataDir, 'config'), { recursive: true });
      writeFileSync(join(dataDir, 'config', 'app.json'), JSON.stringify({ features }));
    },
  };
}
