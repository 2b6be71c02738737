import type { CanvasRepairSource } from '../../../shared/records/canvas.ts';
import type { GalleryItem } from '../../../shared/records/library.ts';

/** What the page holds for the retouch view, and hears from it. */
export interface RepairViewProps {
  /** The picture to retouch; it decides over the project. */
  source: CanvasRepairSource | null;
  activeProjectId: string | null;
  autoSaveSettings: { enabled: boolean; delayMs: number };
  rememberPanelWidths: boolean;
  rememberView: boolean;
  newProjectGrid?: boolean;
  newProjectSnap?: boolean;
  onActiveProjectIdChange: (projectId: string | null) => void;
  onSourceChange: (source: CanvasRepairSource | null) => void;
  onGalleryItemAdded: (item: GalleryItem) => void;
  onDirtyChange: (dirty: boolean) => void;
  /** How an export ended that the user did not wait for in the editor. */
  onLateOutcome?: ((text: string, tone: 'success' | 'error') => void) | undefined;
}

type PersonalCanvasEntryMode = 'source' | 'project' | 'hub';

export function resolvePersonalCanvasEntryMode(
  source: CanvasRepairSource | null,
  projectId: string | null,
): PersonalCanvasEntryMode {
  if (source) return 'source';
  return projectId ? 'project' : 'hub';
}

export const newProjectOptions = ({ newProjectGrid = true, newProjectSnap = true }: RepairViewProps) => ({
  gridEnabled: newProjectGrid,
  snapEnabled: newProjectSnap,
});
