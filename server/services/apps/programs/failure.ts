import { t } from '../../../i18n/index.ts';
import type texts from '../../../i18n/locales/zh-CN/appPrograms.ts';

export type FailureText = keyof typeof texts;

interface FailureFacts {
  /** Undefined: whoever keeps the failure knows whether to try again. */
  retryable?: boolean;
  details?: unknown;
}

/** Why a program of an app doesn't run. The page knows it by its code. */
export class ProgramFailure extends Error {
  override name = 'ProgramFailure';
  readonly code: string;
  readonly retryable?: boolean;
  readonly details?: unknown;

  constructor(code: string, message: string, { retryable, details }: FailureFacts = {}) {
    super(message);
    this.code = code;
    this.retryable = retryable;
    this.details = details;
  }
}

/** A failure in words of the catalogue. */
export const failure = (
  code: string,
  why: FailureText,
  params?: Record<string, unknown>,
  facts?: FailureFacts,
): ProgramFailure => new ProgramFailure(code, t(`appPrograms.${why}`, params), facts);
