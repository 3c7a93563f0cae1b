import { Plugin } from '@milkdown/kit/prose/state';

/** How pages tell in which language a piece of code is written: of the code itself, or of what is around it. */
const LANGUAGE = /(?:^|\s)(?:lang(?:uage)?|highlight-source)-([\w+#-]+)/;

/** Pasted code keeps its language, which the editor looks for in a place of its own. */
export const pastedCode = () => new Plugin({ props: { transformPastedHTML: nameLanguages } });

function nameLanguages(html: string): string {
  if (!html.includes('<pre')) return html;
  const page = new DOMParser().parseFromString(html, 'text/html');
  for (const code of page.querySelectorAll('pre')) {
    const places = [code, code.querySelector('code'), code.parentElement];
    const language = places.map(place => LANGUAGE.exec(place?.className ?? '')?.[1]).find(Boolean);
    if (language) code.dataset.language ??= language;
  }
  return page.body.innerHTML;
}
