/** What a command answers: its data for programs, and a text for people where it has one. */
export interface Outcome {
  data: unknown;
  text?: string;
}

/** The words of a command line after the command. */
export class Arguments {
  readonly words: string[];

  constructor(words: string[]) {
    this.words = words;
  }

  /** The value that follows an option's name. */
  option(name: string): string | undefined {
    const at = this.words.indexOf(name);
    return at < 0 ? undefined : this.words[at + 1];
  }

  has(flag: string): boolean {
    return this.words.includes(flag);
  }
}

const asText = (value: unknown) => (typeof value === 'string' ? value : JSON.stringify(value, null, 2));

export function print({ data, text }: Outcome, isJson: boolean): void {
  if (data !== undefined) console.log(isJson ? JSON.stringify(data, null, 2) : (text ?? asText(data)));
}

export function printFailure(error: Error, isJson: boolean): void {
  if (isJson) console.log(JSON.stringify({ success: false, error: error.message }));
  else console.error(`错误：${error.message}`);
}
