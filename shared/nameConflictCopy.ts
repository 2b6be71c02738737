/** The title of what is left of a record that was changed in two places at once. */
export const nameConflictCopy = (title: string): string => `${title}（冲突副本）`;
