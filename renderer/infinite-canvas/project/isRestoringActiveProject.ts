import type { CanvasState } from '../CanvasState.ts';

/** The project that was open last is still being read: nothing else is shown meanwhile. */
export const isRestoringActiveProject = ({ busy, project, props: { activeProjectId } }: CanvasState): boolean =>
  busy && project.draft && activeProjectId !== null && activeProjectId !== project.id;
