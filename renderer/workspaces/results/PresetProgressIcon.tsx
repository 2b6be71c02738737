/*
 * Chooses the icon for a status: a spinner while running, a fixed icon for the three end states,
 * and a dot for anything missing or unknown.
 */
import { Check, CircleAlert, CircleStop, Dot } from 'lucide-react';
import { Spinner } from '../../ui/Spinner.tsx';

const icons: Record<string, typeof Check> = { completed: Check, failed: CircleAlert, canceled: CircleStop };

/** How far the work on one template is. */
export function PresetProgressIcon({ status }: { status?: string | undefined }) {
  if (status === 'running') return <Spinner size={14} />;
  const Icon = icons[status ?? ''] ?? Dot;
  return <Icon size={14} aria-hidden />;
}
