/*
 * Starts `boot` as soon as the script is evaluated.
 */
import { boot } from './boot.ts';

void boot();
