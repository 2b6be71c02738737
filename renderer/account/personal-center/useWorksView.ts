import { useState } from 'react';
import type { GenerationJob } from '../../../shared/records/generation.ts';
import type { JobImage } from '../../workspaces/createHistoryActions.ts';
import {
  buildPersonalWorks,
  everyWork,
  filterPersonalWorks,
  type PersonalWork,
  type WorksFilter,
} from './personalWorks.ts';

const pageSize = 10;

/** Pictures can be chosen for an export or a deletion together; videos and empty jobs can't. */
export const toJobImage = ({ mediaType, job, result }: PersonalWork): JobImage[] =>
  mediaType === 'image' && result ? [{ job, result }] : [];

// There can be fifty thousand works: a hook's answer is kept until what it is made from changes.
function useWorks(jobs: readonly GenerationJob[]): PersonalWork[] {
  'use memo';
  return buildPersonalWorks(jobs);
}
function useFilteredWorks(works: readonly PersonalWork[], filter: WorksFilter): PersonalWork[] {
  'use memo';
  return filterPersonalWorks(works, filter);
}

export type WorksViewState = ReturnType<typeof useWorksView>;

/** What the user looks at among the works, and what they have chosen there. */
export function useWorksView(jobs: readonly GenerationJob[]) {
  const works = useWorks(jobs);
  const [filter, setFilter] = useState(everyWork);
  const filtered = useFilteredWorks(works, filter);
  const [wantedPage, setWantedPage] = useState(1);
  const [detailId, setDetailId] = useState<string | null>(null);
  const [isSelecting, setSelecting] = useState(false);
  const [chosenIds, setChosenIds] = useState<ReadonlySet<string>>(new Set());
  /** While the chosen works are exported or deleted, wherever the user looks meanwhile. */
  const [isBusy, setBusy] = useState(false);

  const pageCount = Math.max(1, Math.ceil(filtered.length / pageSize));
  const page = Math.min(wantedPage, pageCount);
  const shown = filtered.slice((page - 1) * pageSize, page * pageSize);
  const detail = filtered.find(({ id }) => id === detailId);
  const isChosen = (work: PersonalWork): boolean => chosenIds.has(work.id) && toJobImage(work).length > 0;
  const chosenWorks = chosenIds.size > 0 ? works.filter(isChosen) : [];
  const choosable = shown.filter((work) => toJobImage(work).length > 0).map(({ id }) => id);
  const isPageChosen = choosable.length > 0 && choosable.every((id) => chosenIds.has(id));

  // What has gone does not come back by itself, chosen or in detail, when its work does.
  if (page !== wantedPage) setWantedPage(page);
  if (detailId && !detail) setDetailId(null);
  if (chosenIds.size > chosenWorks.length) setChosenIds(new Set(chosenWorks.map(({ id }) => id)));

  return {
    works,
    filter,
    filtered,
    page,
    pageCount,
    shown,
    detail,
    isSelecting,
    chosenIds,
    chosen: chosenWorks.flatMap(toJobImage),
    choosable,
    isPageChosen,
    isBusy,
    setBusy,
    changeFilter: (change: Partial<WorksFilter>): void => {
      setFilter({ ...filter, ...change });
      setWantedPage(1);
    },
    changePage: setWantedPage,
    showDetail: setDetailId,
    startSelection: (): void => {
      setDetailId(null);
      setSelecting(true);
    },
    leaveSelection: (): void => {
      setChosenIds(new Set());
      setSelecting(false);
    },
    toggle: (id: string): void => setChosenIds((ids) => ids.symmetricDifference(new Set([id]))),
    togglePage: (): void => {
      const ids = new Set(choosable);
      setChosenIds(isPageChosen ? chosenIds.difference(ids) : chosenIds.union(ids));
    },
    chooseNone: (): void => setChosenIds(new Set()),
  };
}
