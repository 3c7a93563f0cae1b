const isLocal = (hostname: string): boolean => ['127.0.0.1', 'localhost'].includes(hostname);

/** Around a page that has to stay at its place, the workbench puts a frame of its own. */
const isKept = () => window.parent !== window.top;

const isElsewhere = ({ protocol, hostname, port }: URL | HTMLAnchorElement): boolean =>
  /^https?:$/.test(protocol) && !(isLocal(hostname) && (port === location.port || !isKept()));

/** Opens websites in windows of their own, whether a link leads to them or a form. */
export function openWebsitesOutside(): void {
  // The page of an app that is a website itself may lead through others, such as a login.
  if (window.parent === window || !isLocal(location.hostname)) return;
  const onClick = (event: Event) => {
    const link = event.composedPath().find(element => element instanceof HTMLAnchorElement);
    if (!link || !isElsewhere(link)) return;
    link.target = '_blank';
    link.relList.add('noopener');
  };
  const onSubmit = ({ target, submitter }: SubmitEvent) => {
    const form = target as HTMLFormElement;
    const path = submitter?.getAttribute('formaction') ?? form.getAttribute('action') ?? '';
    const address = URL.parse(path, document.baseURI);
    if (address && isElsewhere(address)) form.target = '_blank';
  };
  window.addEventListener('click', onClick, { capture: true });
  window.addEventListener('submit', onSubmit, { capture: true });
}
