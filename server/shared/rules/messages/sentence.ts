/** The names in braces. */
type Names<Text extends string> = Text extends `${string}{${infer Name}}${infer Rest}`
  ? Name | Names<Rest>
  : never;

interface Sentence<Name extends string> {
  write(values: Record<Name, string>): string;
  /** The values, if the text is this sentence from its beginning to its end. */
  read(text: string): Record<Name, string> | null;
}

/**
 * A sentence around values, such as `Rows of {table} wait`. Who shows it finds the values again, whatever the words are.
 * What is stored keeps the words of its time: when they change, the former ones are named behind the new ones.
 */
export function sentence<const Text extends string>(text: Text, ...former: string[]): Sentence<Names<Text>> {
  const patterns = [text, ...former].map(patternOf);
  return {
    write: values => text.replace(/\{(\w+)\}/g, (_, name: Names<Text>) => values[name]),
    read(written) {
      for (const pattern of patterns) {
        const found = pattern.exec(written);
        if (found) return { ...found.groups } as Record<Names<Text>, string>;
      }
      return null;
    },
  };
}

function patternOf(text: string): RegExp {
  const escaped = text.replace(/[\\^$.*+?()[\]|]/g, '\\$&');
  return new RegExp(`^${escaped.replace(/\{(\w+)\}/g, '(?<$1>[\\s\\S]*?)')}$`);
}
