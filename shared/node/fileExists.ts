/*
 * Probes a path with `access` in its default mode, which folders pass too.
 */
import { access } from 'node:fs/promises';
import { succeeds } from '../succeeds.ts';

export const fileExists = (path: string): Promise<boolean> => succeeds(access(path));
