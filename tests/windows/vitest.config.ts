/*
 * Runs the Windows tests from two folders up and repeats a failed test once.
 */
import { resolve } from 'node:path';
import { defineConfig } from 'vitest/config';

export default defineConfig({
  test: {
    root: resolve(import.meta.dirname, '../..'),
    include: ['tests/windows/**/*.test.ts'],
    setupFiles: 'tests/setup.ts',
    retry: 1,
  },
});
