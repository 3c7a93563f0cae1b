import { MODELS_DIR } from '../../config.ts';
import { startHelperProgram } from '../../shared/programs/helperProgram.ts';
import { runElsewhere } from '../../shared/programs/remote.ts';
import { missingModelFiles } from './modelFiles.ts';
import type { Embeddings } from './program.ts';

export { type Picture, TEXT_TOKEN_BUDGET } from './records.ts';

/** The models take about a gigabyte of memory, and a few seconds to load. */
const IDLE_MS = 10 * 60_000;

const program = runElsewhere<Embeddings>(
  () => startHelperProgram('runtime/embeddings/program.ts', [MODELS_DIR]),
  { idleMs: IDLE_MS },
);

/**
 * Turns texts and pictures into vectors on this computer alone, in a process of its own. As long as the weights aren't
 * there, everything but `chunkText` and `countTokens` fails.
 */
export const embeddings = program.functions;

export const endEmbeddings = program.end;

/** Whether texts and pictures can be embedded; the weights may be put in place at any time. */
export const canEmbed = (): boolean => missingModelFiles(MODELS_DIR).length === 0;

/** What is missing and where it belongs, for whoever searches by meaning. */
export function describeMissingModels(): string {
  return missingModelFiles(MODELS_DIR).join(', ');
}
