import { diffIndices } from 'node-diff3';
import {
  type Kept,
  type Merged,
  mergeTextsBy,
  type Versions,
} from '../../../server/shared/rules/text/mergeTexts.ts';

/** Brings together what two have written at the same time. */
export const mergeTexts = (versions: Versions, kept: Kept = 'mine'): Merged =>
  mergeTextsBy(diffIndices, versions, kept);
