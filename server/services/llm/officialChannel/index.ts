/** The models that a company offers its members: what they may use, what they have used, and with which keys. */
export { bindKey } from './bindKey.ts';
export { officialBooks, onReportable } from './books.ts';
export {
  applyHeartbeat,
  createHeartbeatPayload,
  type HeartbeatPayload,
  hasPendingBatch,
  markUnavailable,
} from './heartbeat.ts';
export { forgetChannel, recoverInterruptedAttempts } from './lifetime.ts';
export { getStatus } from './status.ts';
