import { randomUUID } from 'node:crypto';
import type { Send } from './debugging.ts';

interface Node {
  nodeId: number;
  shadowRootType?: string;
  shadowRoots?: Node[];
  contentDocument?: Node;
  templateContent?: Node;
  children?: Node[];
}

/** In the page, on one of its closed shadow roots. */
const REGISTER = `function (token) {
  let top;
  try {
    top = this.ownerDocument.defaultView.top;
    top.__vnxBrowserControl ??= { version: 0, observer: null };
  } catch {
    return;
  }
  const control = top.__vnxBrowserControl;
  control.closedShadowRoots ??= [];
  control.closedShadowRootTokens ??= new WeakMap();
  if (!control.closedShadowRoots.includes(this)) {
    control.closedShadowRoots.push(this);
    control.version++;
  }
  control.closedShadowRootTokens.set(this, token);
}`;

/** In the page, once all roots are known: forgets those that are gone. */
const forgetOthers = (token: string) => `(() => {
  const control = window.__vnxBrowserControl;
  const roots = control?.closedShadowRoots;
  if (!roots) return;
  const isThere = root => root.host.isConnected && control.closedShadowRootTokens.get(root) === ${JSON.stringify(token)};
  control.closedShadowRoots = roots.filter(isThere);
  if (control.closedShadowRoots.length < roots.length) control.version++;
})()`;

/** Shows the scripts in the page its closed shadow roots, which only the debugging protocol can see. */
export async function prepareComposedPage(send: Send): Promise<{ ok: true }> {
  const { root } = await send('DOM.getDocument', { depth: -1, pierce: true });
  const token = randomUUID();
  for (const nodeId of findClosedRoots(root)) {
    // A page in motion may have lost it by now; the next time finds what is there then.
    await register(send, nodeId, token).catch(() => {});
  }
  await send('Runtime.evaluate', { expression: forgetOthers(token) });
  // Otherwise the page would go on telling each of its changes.
  await send('DOM.disable');
  return { ok: true };
}

function findClosedRoots(root: Node): number[] {
  const nodes = [root];
  const closed: number[] = [];
  // It grows while it is walked.
  for (const { shadowRoots = [], contentDocument, templateContent, children = [] } of nodes) {
    for (const shadow of shadowRoots) if (shadow.shadowRootType === 'closed') closed.push(shadow.nodeId);
    for (const list of [shadowRoots, children]) for (const node of list) nodes.push(node);
    if (contentDocument) nodes.push(contentDocument);
    if (templateContent) nodes.push(templateContent);
  }
  return closed;
}

async function register(send: Send, nodeId: number, token: string): Promise<void> {
  const { object } = await send('DOM.resolveNode', { nodeId });
  if (!object?.objectId) return;
  await send('Runtime.callFunctionOn', {
    objectId: object.objectId,
    functionDeclaration: REGISTER,
    arguments: [{ value: token }],
    returnByValue: true,
  });
}
