import { copyFileSync, existsSync, mkdirSync } from 'node:fs';
import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';
import { OEM, type Worker } from 'tesseract.js';
import { renameSync } from '../../../../shared/rename.ts';

/** Simplified Chinese and English. */
const LANGUAGES = ['chi_sim', 'eng'];

/** Starts text recognition; a worker takes about a second to start, and then reads any number of pictures. */
export async function startOcr(dataFolder: string): Promise<Worker> {
  const { createWorker } = await import('tesseract.js');
  // A worker that can't start tells it there, and its promise stays open for ever.
  const failure = Promise.withResolvers<never>();
  const errorHandler = (error: unknown) => {
    console.error('[LibraryEngine] tesseract worker error:', error);
    failure.reject(new Error(`Text recognition can't start: ${error}`));
  };
  const starting = createWorker(
    LANGUAGES,
    OEM.LSTM_ONLY,
    {
      langPath: existsSync(dataFolder) ? dataFolder : gatherLanguages(),
      cacheMethod: 'none',
      gzip: true,
      errorHandler,
    },
    // The Chinese data asks for that of vertical writing, which isn't there.
    'tessedit_load_sublangs ',
  );
  const worker = await Promise.race([starting, failure.promise]);
  // Otherwise there are blanks between Chinese characters.
  await worker.setParameters({ preserve_interword_spaces: '1' });
  return worker;
}

/** Tesseract reads all languages from one folder; in the project, each comes in a package of its own. */
function gatherLanguages(): string {
  const { resolve } = createRequire(import.meta.url);
  const packageFolder = (language: string) => dirname(resolve(`@tesseract.js-data/${language}/package.json`));
  const folder = join(packageFolder('eng'), '..', '..', '.cache', 'tessdata');
  for (const language of LANGUAGES) {
    const file = join(folder, `${language}.traineddata.gz`);
    if (existsSync(file)) continue;
    mkdirSync(folder, { recursive: true });
    const source = join(packageFolder(language), '4.0.0_best_int', `${language}.traineddata.gz`);
    copyFileSync(source, `${file}.${process.pid}`);
    renameSync(`${file}.${process.pid}`, file);
  }
  return folder;
}
