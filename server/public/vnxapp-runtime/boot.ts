/*
 * Brings up the page in a fixed order: the host's payload is awaited, theme and language are
 * applied, the app's own components are loaded, then the layout is drawn. What stops this ends in
 * `fatal`, which shows the reason and reports it to the host. Components that fail to load don't
 * stop it; their errors go out with the final status.
 */
import { isCanvas, setupEditorCanvas } from './editor/canvas.ts';
import { errorBox } from './element.ts';
import { mountNode } from './layout.ts';
import { loadOwnComponents } from './ownComponents.ts';
import { initPayload } from './state.ts';
import { speak, t } from './texts.ts';
import { applyTheme } from './theme.ts';

const root = () => document.getElementById('root')!;

/** Draws the page of an app once, as the host describes it. */
export async function boot(): Promise<void> {
  const appId = new URLSearchParams(location.search).get('app');
  if (!appId) return fatal('missing ?app=');
  if (!window.vnx) return fatal('vnxapp sdk missing');
  try {
    // Copied into the shared object, as layout, editor and component loader import that one and
    // read it later.
    Object.assign(initPayload, await window.vnx.ready());
  } catch (error) {
    return fatal(`${t('loadFailed')}: ${(error as Error).message}`);
  }
  applyTheme(initPayload.theme);
  window.vnx._onTheme = applyTheme;
  speak(initPayload.locale);
  const { schema, editor } = initPayload;
  if (!schema || '__error' in schema) {
    return fatal(schema?.__error ? `${t('noSchema')}：${schema.__error}` : t('noSchema'));
  }

  // Has to be finished before `mountNode`, which looks up the factories in the map that is filled
  // here.
  const errors = await loadOwnComponents(appId, schema.components);
  try {
    const isEdited = editor === true && isCanvas(schema.layout);
    if (isEdited) document.body.classList.add('vnx-editor-mode');
    mountNode(schema.layout, root());
    // Comes after the drawing, as it searches the root for finished cards.
    if (isEdited) setupEditorCanvas(root());
    window.vnx._status({ loaded: errors.length === 0, bridgeReady: true, errors });
  } catch (error) {
    console.error('[vnxapp] render failed:', error);
    fatal(`${t('loadFailed')}: ${(error as Error).message}`);
  }
}

/** Shows nothing but why there is no page. */
function fatal(text: string): void {
  root().replaceChildren(errorBox(text));
  window.vnx?._status({ loaded: false, bridgeReady: Boolean(initPayload.schema), errors: [text] });
}
