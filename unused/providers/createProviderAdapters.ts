/*
 * Builds one adapter of each class and files it under its own `id`, so callers look adapters up by
 * that id. All share the same `surroundings`; a repeated id would replace the earlier adapter.
 */
import { AliyunProviderAdapter } from './AliyunProviderAdapter.ts';
import type { ChinaProviderAdapter, ProviderSurroundings } from './ChinaProviderAdapter.ts';
import { TencentProviderAdapter } from './TencentProviderAdapter.ts';
import { VolcanoProviderAdapter } from './VolcanoProviderAdapter.ts';

export function createProviderAdapters(surroundings?: ProviderSurroundings): Map<string, ChinaProviderAdapter> {
  const adapters = [AliyunProviderAdapter, VolcanoProviderAdapter, TencentProviderAdapter];
  return new Map(adapters.map((Adapter) => new Adapter(surroundings)).map((adapter) => [adapter.id, adapter]));
}
