interface Option {
  value: string;
  label: string;
}

/** What is chosen stays so, even if nobody knows it any more; `none` names the empty choice. */
export function withChoice(options: Option[], chosen: string, none: string, label = chosen): Option[] {
  const isKnown = !chosen || options.some(({ value }) => value === chosen);
  return [{ value: '', label: none }, ...options, ...(isKnown ? [] : [{ value: chosen, label }])];
}
