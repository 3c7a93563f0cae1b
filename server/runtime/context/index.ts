export { append, getSnapshot, listActiveEvents, prepareScope } from './store/index.ts';
