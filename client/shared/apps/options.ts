/** The choices of a field as the user writes them. */
export const optionsText = (options: string[] = []): string => options.join(', ');

/** What is written there. As long as nobody changes it, a choice with a comma in it stays one. */
export function readOptions(text: string, before: string[] = []): string[] {
  if (text === optionsText(before)) return before;
  return text
    .split(/[,，、]/)
    .map(option => option.trim())
    .filter(Boolean);
}
