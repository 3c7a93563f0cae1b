import type { NextFunction, Request, RequestHandler, Response } from 'express';
import { CompanyRefusal } from '../../services/twins/index.ts';
import { messageOf } from '../../shared/messageOf.ts';
import { Refusal } from '../../shared/refusal.ts';
import { storageCode } from '../../shared/storageCode.ts';
import { TwinProtocolError } from '../../shared/twinProtocol/index.ts';

interface Telling {
  /** A failure without a code says so. */
  isCoded?: boolean;
  /** A refusal of the company's server keeps its own status. */
  passesOn?: boolean;
  /** Further members of the answer. */
  details?: () => object;
}

type Handler<Params> = (req: Request<Params>, res: Response, next: NextFunction) => unknown;

/** Has a route tell all that goes wrong with one status, as its clients know it. */
export const failingWith =
  (status: number, { isCoded = false, passesOn = false, details }: Telling = {}) =>
  <Params>(handler: Handler<Params>): RequestHandler<Params> =>
  async (req, res, next) => {
    try {
      await handler(req, res, next);
    } catch (error) {
      const isNamed = error instanceof Refusal || error instanceof TwinProtocolError;
      const code = (isNamed ? error.code : storageCode(error)) ?? null;
      if (error instanceof TypeError) console.error('[Twins] Unexpected error:', error);
      const own = error instanceof Refusal ? error.details : {};
      const answered = passesOn && error instanceof CompanyRefusal ? error.status : status;
      throw new Refusal(answered, messageOf(error), {
        details: { ...own, ...((isCoded || code) && { code }), ...details?.() },
        cause: error,
      });
    }
  };
