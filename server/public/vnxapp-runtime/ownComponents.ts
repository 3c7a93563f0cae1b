import { COMPONENTS } from './blocks/index.ts';
import { errorBox } from './element.ts';
import { type Factory, initPayload } from './state.ts';
import { t } from './texts.ts';

/** Loads the components that the app brings along; answers what went wrong with some of them. */
export async function loadOwnComponents(
  appId: string,
  files: Record<string, string> = {},
): Promise<string[]> {
  const errors: string[] = [];
  for (const [name, file] of Object.entries(files)) {
    try {
      const { default: factory } = await load(appId, file);
      if (typeof factory !== 'function') throw new Error('default export 必须是工厂函数');
      COMPONENTS.set(`custom:${name}`, own(factory as Factory));
    } catch (error) {
      const { message } = error as Error;
      errors.push(`${name}: ${message}`);
      console.error(`[vnxapp] ${t('customFailed')}: ${name}`, error);
      COMPONENTS.set(`custom:${name}`, body => {
        body.append(errorBox(`${t('customFailed')}: ${name}（${message}）`));
        return undefined;
      });
    }
  }
  return errors;
}

const own =
  (factory: Factory): Factory =>
  (body, props, { appId: _workbenchOnly, ...context }) =>
    factory(body, props, context);

/** The script has no address of its own to start from, so modules need whole ones. */
async function load(appId: string, file: string): Promise<{ default?: unknown }> {
  if (!initPayload.draft) {
    return import(
      /* @vite-ignore */ `${location.origin}/app-runtime/${encodeURIComponent(appId)}/ui/${file}`
    );
  }
  const source = initPayload.componentSources?.[file];
  if (typeof source !== 'string') throw new Error('草稿缺少组件源码');
  const address = URL.createObjectURL(new Blob([source], { type: 'text/javascript' }));
  try {
    return await import(/* @vite-ignore */ address);
  } finally {
    URL.revokeObjectURL(address);
  }
}
