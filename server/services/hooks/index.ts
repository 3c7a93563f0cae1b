/** How agents, the page and the business map manage triggers. */
export { listFires } from '../../models/hooks.ts';
export { keepNews, startHookEngine } from './engine.ts';
export { loadHooks } from './eventHooks.ts';
export { wakeAgain } from './eventTriggers.ts';
export { registerTrigger, type TriggerRequest } from './register.ts';
export { resumeTrigger } from './resumeTrigger.ts';
export { retryFire } from './retry.ts';
export {
  changeTrigger,
  deleteTrigger,
  getTrigger,
  listTriggers,
  pauseTrigger,
  removeNodeHooks,
  updateDeliveryMode,
} from './triggers.ts';
export { wakeForRows } from './waiting.ts';
