import type { CloudSyncKind } from '../../shared/records/library.ts';
import type { RecordParts, RecordState } from './recordParts.ts';

/** What both sides last agreed on. Nobody may know the parts any more. */
export interface Agreement {
  parts?: RecordParts;
  isDeleted: boolean;
}

/**
 * What becomes of a record whose item in the cloud has changed:
 * - `agree`: nothing, both sides are the same.
 * - `take`: the record here becomes what the cloud has, or goes as there.
 * - `send`: the cloud gets what is here, or loses what has gone here.
 * - `merge`: the changes of both sides go together.
 * - `divide`: the cloud's version keeps the id, and the one here goes on as a copy.
 */
export type Exchange = 'agree' | 'take' | 'send' | 'merge' | 'divide';

/** What happened to a record on one side since both last agreed. */
type Change = 'same' | 'view' | 'activity' | 'changed' | 'deleted';

/** The rows tell what happened here; their columns, in the same order, what happened in the cloud. */
const canvasExchanges: Record<Change, [Exchange, Exchange, Exchange, Exchange, Exchange]> = {
  same: ['agree', 'take', 'take', 'take', 'take'],
  view: ['send', 'take', 'take', 'take', 'take'],
  activity: ['send', 'send', 'merge', 'merge', 'send'],
  changed: ['send', 'send', 'merge', 'divide', 'send'],
  deleted: ['send', 'send', 'take', 'take', 'agree'],
};
const galleryExchanges: typeof canvasExchanges = {
  ...canvasExchanges,
  changed: ['send', 'send', 'take', 'take', 'take'],
};
const columns: Change[] = ['same', 'view', 'activity', 'changed', 'deleted'];

/** `here` is undefined when the record has gone. */
export function decideExchange(
  kind: CloudSyncKind,
  { parts: agreed }: Agreement,
  here: RecordState | undefined,
  there: RecordState,
): Exchange {
  const findChange = (state: RecordState, other?: RecordState): Change => {
    const { content, activity, view } = state.parts;
    if (isEdited(state.parts, other?.parts, agreed)) return 'changed';
    const isFilled = content !== agreed?.content && content !== other?.parts.content;
    if (isFilled || activity !== agreed?.activity) return 'activity';
    return view === agreed?.view ? 'same' : 'view';
  };
  if (kind === 'history_job' && here) {
    // The recycle bin is one of the places in which a work and its results can be.
    return findChange(here, there) === 'changed' && findChange(there, here) === 'changed' ? 'divide' : 'merge';
  }
  const change = here ? findChange(here, there) : 'deleted';
  const changeThere = there.isDeleted ? 'deleted' : findChange(there, here);
  const exchanges = kind === 'gallery_item' ? galleryExchanges : canvasExchanges;
  return exchanges[change][columns.indexOf(changeThere)]!;
}

/** Whoever only fills the queues of a workflow does not edit it. What both sides have done alike is no difference. */
export function isEdited(
  parts: RecordParts,
  others: RecordParts | undefined,
  agreed: RecordParts | undefined,
): boolean {
  const isNew = (read: (known?: RecordParts) => string | undefined): boolean =>
    read(parts) !== read(others) && read(parts) !== read(agreed);
  return isNew((known) => known?.content) && (!parts.queues || isNew((known) => known?.queues?.frame));
}
