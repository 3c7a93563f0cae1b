import { Refusal } from '../../../shared/refusal.ts';

/** An action that would fail however often it is tried, such as archiving without an archive folder. */
export class HopelessAction extends Refusal {
  override name = 'HopelessAction';

  constructor(message: string) {
    super(400, message);
  }
}

/** The server is there, and has not done what it was asked for. Its folders may have changed. */
export class RefusedAction extends Error {
  override name = 'RefusedAction';
}
