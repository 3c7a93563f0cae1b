const isLocal = (hostname: string): boolean => ['127.0.0.1', 'localhost'].includes(hostname);

/**
 * Opens links to websites in windows of their own. In the place of the page, which the workbench can't tell from it, a
 * website would get all that the app may do.
 */
export function openWebsitesOutside(): void {
  // The page of an app that is a website itself may lead through others, such as a login.
  if (window.parent === window || !isLocal(location.hostname)) return;
  const open = (event: Event) => {
    const link = event.composedPath().find(element => element instanceof HTMLAnchorElement);
    if (!link || !/^https?:$/.test(link.protocol) || isLocal(link.hostname)) return;
    link.target = '_blank';
    link.relList.add('noopener');
  };
  window.addEventListener('click', open, { capture: true });
}
