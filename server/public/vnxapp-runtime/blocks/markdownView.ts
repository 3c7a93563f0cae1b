/*
 * Renders the prop content as Markdown, once at the start and again as a whole at each update.
 */
import { element } from '../element.ts';
import { miniMd } from '../miniMd.ts';
import type { Factory, Props } from '../state.ts';

export const MarkdownView: Factory = (body, props) => {
  const text = element('div', { className: 'md-body' });
  body.append(text);
  const update = ({ content }: Props) => {
    text.innerHTML = miniMd(content);
  };
  update(props);
  return { update };
};
