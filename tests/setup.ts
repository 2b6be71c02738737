/*
 * Gives `vi.waitUntil` a default timeout of 20 seconds, which a caller's own replaces.
 */
import { vi } from 'vitest';

/**
 * Taken before the replacement, which would otherwise call itself.
 */
const { waitUntil } = vi;
vi.waitUntil = (condition, options) =>
  waitUntil(condition, { timeout: 20_000, ...(typeof options === 'number' ? { timeout: options } : options) });
