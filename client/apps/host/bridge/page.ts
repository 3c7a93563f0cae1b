import type { AppRecord } from '../../../../server/shared/records/apps.ts';
import type { AppBridgeApi } from '../../../shared/api/appBridge.ts';

/** A document that the frame of an app has loaded; the next one has a host of its own. */
export interface HostedPage {
  /** Names it for the desktop shell. */
  id: string;
  /** As it is now. */
  app: () => AppRecord;
  api: AppBridgeApi;
  gone: AbortSignal;
  /** Nothing that it asks for really happens. */
  isDraft: boolean;
  /** Nobody looks at it: the user would wonder about a dialog. */
  isUnseen: boolean;
  /** Asks the user, who may refuse. */
  askUser: AskUser;
}

/** What a page wants to do: what it asks to be allowed, or something that it does once. */
export type Wish = { permission: Record<string, unknown> } | { capability: string };
export type AskUser = (wish: Wish) => Promise<boolean>;

export type Args = Record<string, unknown>;
/** One of the things that a page can ask for. */
export type Method = (page: HostedPage, args: Args, sendChunk: (chunk: unknown) => void) => Promise<unknown>;

/** Records of stores can't be sent as they are. */
export const plain = <Value>(value: Value): Value => JSON.parse(JSON.stringify(value ?? null));
