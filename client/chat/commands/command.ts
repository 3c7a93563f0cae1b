import type { ChatSession } from '../store/records.ts';

/** What a command is given when it runs. */
export interface CommandUse {
  session: ChatSession;
  /** As it was typed. */
  input: string;
  /** What stands behind the command. */
  rest: string;
  /**
   * Sends a prompt, while the conversation shows what was typed, or what `shown` says instead; answers false when
   * it wasn't taken.
   */
  ask: (prompt: string, shown?: string) => Promise<boolean>;
  /** Leaves a text in the composer, for the user to go on with. */
  write: (text: string) => void;
}

export interface Command {
  /** The word behind the slash. */
  key: string;
  /** The name of its texts in `chat.slash.commands`. */
  texts: string;
  /** Always there, when missing. */
  isThere?: () => boolean;
  /** By default an input means the command that it begins with. */
  isMeant?: (input: string) => boolean;
  /** Picking it from the list runs it at once, as it has a choice of its own to offer. */
  offersChoice?: boolean;
  /** Answers false, or throws, when what was typed should come back. */
  run: (use: CommandUse) => unknown;
}

/** The second word of an input, and all that follows. */
export function idAndRequest(input: string): { id: string; request: string } {
  const [, id = '', request = ''] = /^\S+\s+(\S+)(.*)$/s.exec(input) ?? [];
  return { id, request: request.split(' ').filter(Boolean).join(' ').trim() };
}
