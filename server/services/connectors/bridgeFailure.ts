/**
 * `invokeUncertain`: it may have reached the other side, and only a person can find out. `unsent`: the other side can't be
 * reached or takes no more for now, and has nothing. `busy`: the same, but it should pass within
 * seconds. `permanent`: it was refused, and would be again.
 */
export type FailureMark = 'invokeUncertain' | 'unsent' | 'busy' | 'permanent';

/** A question that didn't reach its agent, or an answer that didn't reach the platform. */
export class BridgeFailure extends Error {
  override name = 'BridgeFailure';
  readonly mark: FailureMark;

  constructor(message: string, mark: FailureMark, cause?: unknown) {
    super(message, { cause });
    this.mark = mark;
  }
}
