type Katex = typeof import('./katex.ts')['default'];
let katex: Katex | undefined;
let loading: Promise<void> | undefined;

/** Browsers lay out no deeper tree without trouble, and nobody reads a deeper formula. */
const MAX_DEPTH = 300;
/** Braces that are nested deeper make such a tree, and take the typesetter long. */
const MAX_BRACES = 50;
/** How long formulas may keep the page from anything else. */
const SLICE_MS = 12;

let waiting: HTMLElement[] = [];
let isScheduled = false;

/** Draws the formulas inside a container. The first one fetches the typesetter and shows its source until then. */
export function typesetFormulas(container: ParentNode): void {
  const formulas = container.querySelectorAll<HTMLElement>('.math[data-math]');
  if (formulas.length === 0) return;
  waiting.push(...formulas);
  if (!katex) void load().then(draw);
  else if (!isScheduled) draw();
}

function load(): Promise<void> {
  loading ??= import('./katex.ts').then(
    module => {
      katex = module.default;
    },
    error => {
      console.error('[Markdown] The typesetter of formulas could not be loaded:', error);
      loading = undefined;
    },
  );
  return loading;
}

/** The first ones at once, and those of a long text between other work of the page. */
function draw(): void {
  if (!katex) return;
  const end = performance.now() + SLICE_MS;
  let drawn = 0;
  while (drawn < waiting.length && performance.now() < end) drawFormula(waiting[drawn++]!, katex);
  waiting = waiting.slice(drawn);
  isScheduled = waiting.length > 0;
  if (isScheduled) setTimeout(draw);
}

/** A formula that is too much for the typesetter or the browser stays as it was written. */
function drawFormula(formula: HTMLElement, { render }: Katex): void {
  if (bracesIn(formula.textContent) > MAX_BRACES) return;
  const drawing = document.createElement('span');
  try {
    render(formula.textContent, drawing, {
      displayMode: formula.dataset.math === 'display',
      throwOnError: false,
      errorColor: 'var(--color-danger-text)',
    });
  } catch (error) {
    // Too deep for its recursion.
    console.warn('[Markdown] A formula could not be typeset:', error);
    return;
  }
  if (depthOf(drawing) <= MAX_DEPTH) formula.replaceChildren(...drawing.childNodes);
}

/** How deep they are nested. */
function bracesIn(source: string): number {
  let [depth, deepest] = [0, 0];
  for (const sign of source) {
    if (sign === '{') deepest = Math.max(deepest, ++depth);
    else if (sign === '}') depth--;
  }
  return deepest;
}

function depthOf(tree: Element): number {
  const walker = document.createTreeWalker(tree, NodeFilter.SHOW_ELEMENT);
  let [depth, deepest] = [0, 0];
  while (true) {
    if (walker.firstChild()) depth++;
    else {
      while (!walker.nextSibling()) {
        if (!walker.parentNode() || walker.currentNode === tree) return deepest;
        depth--;
      }
    }
    deepest = Math.max(deepest, depth);
  }
}
