import { type EditorState, Plugin, type TextSelection } from '@milkdown/kit/prose/state';

/** What is typed behind a link isn't part of it. */
export const endLinks = () => new Plugin({ appendTransaction: (_steps, _before, now) => leaveLink(now) });

function leaveLink({ schema, selection, storedMarks, tr }: EditorState) {
  const { $cursor } = selection as TextSelection;
  const link = schema.marks.link!;
  if (!$cursor || storedMarks || !link.isInSet($cursor.marks())) return null;
  const goesOn = $cursor.nodeAfter && link.isInSet($cursor.nodeAfter.marks);
  return goesOn ? null : tr.setStoredMarks(link.removeFromSet($cursor.marks()));
}

/** A click on a link never leads the page away: it opens a window, or scrolls to the heading that the link names. */
export function followLink(event: MouseEvent): void {
  const host = event.currentTarget as HTMLElement;
  const link = (event.target as Element).closest?.('a');
  if (!link || !host.contains(link)) return;
  event.preventDefault();
  event.stopPropagation();
  const target = link.getAttribute('href') ?? '';
  if (/^https?:\/\//.test(target)) window.open(target, '_blank', 'noopener');
  if (!target.startsWith('#')) return;
  const name = link.textContent.trim();
  [...host.querySelectorAll('h1, h2, h3, h4')]
    .find(heading => heading.textContent.trim() === name)
    ?.scrollIntoView({ behavior: 'smooth', block: 'start' });
}
