import type { GenerationJob, ImageGenerationJob, TrashedJobResult } from '../../shared/records/generation.ts';
import type { RecordState, ResultPlace } from './recordParts.ts';
import type { Agreement } from './decideExchange.ts';
import { hasFile, identifyResult, type TravellingResult } from './recordParts.ts';

/** A work as it travels. */
export interface WorkVersion extends RecordState {
  job: GenerationJob;
}

type BinEntry = Omit<TrashedJobResult, 'result'> & { result: TravellingResult };

/**
 * One work out of two. Each result goes where the side has put it that has moved it; if both did, deleted for good beats
 * the recycle bin, and the bin beats the rest.
 */
export function mergeWorks(
  agreed: Agreement,
  here: WorkVersion,
  there: WorkVersion,
): Pick<WorkVersion, 'job' | 'isDeleted'> {
  const choosePlace = (id: string): ResultPlace | undefined => {
    const [before, own, other] = [agreed, here, there].map((state) => {
      const place = state.parts?.results?.[id];
      return place === 'lacking' ? 'active' : place;
    });
    if (own === other || other === before) return own;
    if (own === before) return other;
    return own && other && 'bin';
  };
  const [own, other] = [here, there].map(({ job }) => listResults(job)) as [Results, Results];
  const takeResult = (id: string, place: ResultPlace): TravellingResult => {
    const versions = [own.get(id)?.result, other.get(id)?.result].flatMap((result) => result ?? []);
    // In the bin, files keep their names here. Anywhere else they are worth more than a name.
    return (place === 'active' && versions.find(hasFile)) || versions[0]!;
  };
  const results: TravellingResult[] = [];
  const trashedResults: BinEntry[] = [];
  for (const [position, id] of [...new Set([...other.keys(), ...own.keys()])].filter(choosePlace).entries()) {
    const place = choosePlace(id)!;
    const result = takeResult(id, place);
    const entry = other.get(id)?.entry ?? own.get(id)?.entry;
    if (place === 'bin' && entry) trashedResults.push({ ...entry, result, originalIndex: position });
    else results.push(result);
  }

  const isChangedMore = rankChange(agreed, here) > rankChange(agreed, there);
  const { trashedResults: _, ...frame } = (isChangedMore ? here : there).job as ImageGenerationJob;
  const { isDeleted, job: decisive } = here.isDeleted === agreed.isDeleted ? there : here;
  // Who takes a work out of the bin for one of its results first moves the work, and then the result.
  const comesOut = agreed.isDeleted && here.isDeleted && !there.isDeleted;
  // What one side has left in the bin may have come out on the other.
  const { trashedResults: left = [] } = decisive as ImageGenerationJob;
  const hasBin = trashedResults.length > 0 || (left.length > 0 && here.isDeleted !== there.isDeleted);
  // A work goes into the bin with its last result, and comes out with the first.
  const goesWithResults = !comesOut && hasBin && (!isDeleted || decisive.results.length === 0);
  const isEmpty = results.length === 0;
  const entries = trashedResults.map(({ autoTrashedJob: _mark, ...entry }) => ({
    ...entry,
    ...(goesWithResults && isEmpty && { autoTrashedJob: true }),
  }));
  return {
    job: { ...frame, results, ...(entries.length > 0 && { trashedResults: entries }) } as GenerationJob,
    isDeleted: goesWithResults ? isEmpty : isDeleted,
  };
}

function rankChange({ parts: agreed }: Agreement, { parts }: RecordState): number {
  if (parts.content !== agreed?.content) return 2;
  return parts.view === agreed.view ? 0 : 1;
}

interface Entry {
  result: TravellingResult;
  /** For a result in the bin. */
  entry?: BinEntry;
}
type Results = Map<string, Entry>;

/** All results of a work in their order, those in the bin at their former places. */
function listResults(job: GenerationJob): Results {
  const results = job.results.map((result: TravellingResult): Entry => ({ result }));
  const trashed = job.mediaType === 'video' ? [] : (job.trashedResults ?? []);
  for (const entry of trashed.toSorted((a, b) => a.originalIndex - b.originalIndex)) {
    results.splice(entry.originalIndex, 0, { result: entry.result, entry });
  }
  return new Map(results.map((one) => [identifyResult(one.result), one]));
}
