import { answerCalls } from '../../../shared/remote.ts';
import { diskOperations } from './operations.ts';

answerCalls(diskOperations);
