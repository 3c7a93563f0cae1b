import { decode, isLocalPath } from '../addresses.ts';
import { showWrittenPicture } from '../platform/writtenPictures.ts';

/** Files that a path in a reply can open. */
const FILE_EXTENSIONS = [
  ...['pptx', 'pdf', 'png', 'jpg', 'jpeg', 'gif', 'bmp', 'webp', 'csv', 'xlsx', 'xls', 'docx', 'doc', 'html'],
  ...[
    'htm',
    'zip',
    'tar',
    'json',
    'xml',
    'yaml',
    'yml',
    'svg',
    'ico',
    'md',
    'txt',
    'log',
    'mp4',
    'mp3',
    'wav',
  ],
  ...['mov', 'avi'],
];
const extensions = FILE_EXTENSIONS.join('|');

const KNOWN_FILE = new RegExp(`\\.(?:${extensions})$`, 'i');
/** A path in running text: after a blank or a colon, and up to a known extension at the end of a word. */
const PATH_IN_TEXT = new RegExp(
  `(?<=^|[\\s>：:（])(?:/(?!/)|[a-z]:\\\\)[^\\s<>'"{}|^\\[\\]，。；！？]+\\.(?:${extensions})(?=$|[\\s,!?;：:<，。；！？、）)]|\\.(?!\\w))`,
  'gi',
);

/**
 * Makes the links and pictures of a sanitised tree work: paths of this computer become file links, web
 * addresses open outside the workbench, and pictures in the data directory are fetched from the backend.
 */
export function connectLinks(tree: DocumentFragment): void {
  // Only what is linked here may open files.
  for (const claimed of tree.querySelectorAll<HTMLElement>('.file-link, [data-path]')) {
    claimed.classList.remove('file-link');
    delete claimed.dataset.path;
  }
  for (const anchor of tree.querySelectorAll('a')) connectAnchor(anchor);
  for (const image of tree.querySelectorAll('img')) connectImage(image);
  for (const text of plainTexts(tree)) linkPaths(text);
}

function connectAnchor(anchor: HTMLAnchorElement): void {
  const target = anchor.getAttribute('href');
  if (!target || target.startsWith('#')) return;
  const path = decode(target);
  if (path && isLocalPath(path) && (KNOWN_FILE.test(path) || isFolder(path))) {
    anchor.replaceWith(fileLink(path, ...anchor.childNodes));
    return;
  }
  if (!/^[a-z][a-z+.-]+:/i.test(target)) {
    // It would lead away from the workbench, to a page that isn't there.
    anchor.removeAttribute('href');
    return;
  }
  endAtAddress(anchor, target, path);
  anchor.target = '_blank';
  anchor.rel = 'noopener noreferrer';
}

/** An address that was recognised in running text takes no blank and no Chinese sentence after it along. */
function endAtAddress(anchor: HTMLAnchorElement, target: string, decoded: string | null): void {
  const label = anchor.textContent;
  if (!decoded || (label !== decoded && label !== target)) return;
  const end = decoded.search(/[^\x21-\x7e]/);
  const address = decoded.slice(0, end);
  if (end < 0 || !/^https?:\/\//.test(address)) return;
  anchor.href = address;
  anchor.textContent = address;
  anchor.after(decoded.slice(end));
}

function connectImage(image: HTMLImageElement): void {
  const source = image.getAttribute('src') ?? '';
  const name = image.alt;
  image.alt ||= (decode(source) ?? source).split(/[\\/?#]/).findLast(Boolean) ?? '';
  for (const name of ['src', 'srcset']) image.removeAttribute(name);
  showWrittenPicture(image, source, name);
}

function* plainTexts(tree: DocumentFragment): Generator<Text> {
  const walker = document.createTreeWalker(tree, NodeFilter.SHOW_TEXT);
  const texts: Text[] = [];
  while (walker.nextNode()) texts.push(walker.currentNode as Text);
  for (const text of texts) if (!text.parentElement?.closest('a, .file-link, .math')) yield text;
}

function linkPaths(text: Text): void {
  const parts: (string | Node)[] = [];
  let end = 0;
  for (const { 0: path, index } of text.data.matchAll(PATH_IN_TEXT)) {
    parts.push(text.data.slice(end, index), fileLink(path, path));
    end = index + path.length;
  }
  if (end > 0) text.replaceWith(...parts, text.data.slice(end));
}

function fileLink(path: string, ...label: (string | Node)[]): HTMLElement {
  const link = document.createElement('span');
  link.className = 'file-link';
  link.dataset.path = path;
  link.role = 'link';
  link.tabIndex = 0;
  link.append(...label);
  return link;
}

function isFolder(path: string): boolean {
  const parts = path.split(/[\\/]/);
  return parts.at(-1) === '' || (!/\.[^\\/]+$/.test(path) && parts.filter(Boolean).length > 1);
}
