import type { SqlValue } from '../../shared/node/sqliteEngine.ts';

// Records leave absent fields out, while rows hold NULL or an empty text for them.

export function optionalText(value: SqlValue | undefined): string | undefined {
  return value ? String(value) : undefined;
}

export function withoutAbsentFields<T extends object>(record: T): T {
  return Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined)) as T;
}

/** A stored JSON null stands for a value whose file was deleted. */
export function parseJsonColumn<Value>(value: SqlValue | undefined, fallback: Value): Value {
  return value ? ((JSON.parse(String(value)) as Value | null) ?? fallback) : fallback;
}
