import type { WeixinState } from './records.ts';

/**
 * Writes the state as JSON. The keys of processed messages are never forgotten, and each save needs them all: what they
 * are as text is kept, and only grows.
 */
export function stateWriter(): (state: WeixinState) => string {
  let written: string[] | null = null;
  let count = 0;
  let text = '';
  return ({ processed, ...rest }) => {
    if (processed !== written || processed.length < count) {
      written = processed;
      count = 0;
      text = '';
    }
    for (; count < processed.length; count++)
      text += `${count > 0 ? ',' : ''}${JSON.stringify(processed[count])}`;
    return `{"processed":[${text}],${JSON.stringify(rest).slice(1)}`;
  };
}
