/*
 * Answers, inside a worker thread, the calls for disk operations.
 */
import { answerCalls } from '../../../shared/programs/remote.ts';
import { diskOperations } from './operations.ts';

answerCalls(diskOperations);
