type Katex = typeof import('./katex.ts')['default'];
let katex: Katex | undefined;
let loading: Promise<void> | undefined;

/** Draws the formulas inside a container. The first one fetches the typesetter and shows its source until then. */
export function typesetFormulas(container: ParentNode): void {
  const formulas = container.querySelectorAll<HTMLElement>('.math[data-math]');
  if (formulas.length === 0) return;
  if (katex) draw(formulas, katex);
  else void load().then(() => katex && draw(formulas, katex));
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

function draw(formulas: Iterable<HTMLElement>, { render }: Katex): void {
  for (const formula of formulas) {
    render(formula.textContent, formula, {
      displayMode: formula.dataset.math === 'display',
      throwOnError: false,
      errorColor: 'var(--color-danger-text)',
    });
  }
}
