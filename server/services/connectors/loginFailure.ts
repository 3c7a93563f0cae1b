import { refusal } from './refusals.ts';

const UNREACHABLE = /kind=connect|dial tcp|no such host/;
const RUN_OUT = /QrTimeout|timed? ?out|expired|过期|超时/i;

/** Why a login has failed, by what the official tool has printed. */
export function explainLogin(output: string) {
  if (UNREACHABLE.test(output)) return refusal('loginUnreachable');
  return refusal(RUN_OUT.test(output) ? 'loginRunOut' : 'loginUnfinished');
}
