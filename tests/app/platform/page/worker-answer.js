/**
 * Stands in a module of its own, so the worker has to import it.
 */
export const answer = 'from a module';
