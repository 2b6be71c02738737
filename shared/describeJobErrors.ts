import type { GenerationJob } from './records/generation.ts';
import { uniqueValues } from './uniqueValues.ts';

/** Why a job has made nothing, in its own words; nothing when it doesn't say. */
export const describeJobErrors = ({ errors = [] }: Partial<Pick<GenerationJob, 'errors'>>): string =>
  uniqueValues(errors.map(({ message }) => message)).join('');
