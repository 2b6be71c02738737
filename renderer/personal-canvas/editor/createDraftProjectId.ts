/** Stands for a picture whose project does not exist yet. */
export const createDraftProjectId = (): string =>
  `personal-draft-${Date.now().toString(36)}-${Math.random().toString(36).slice(2, 8).padEnd(6, '0')}`;
