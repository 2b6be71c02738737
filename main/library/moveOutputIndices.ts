import type { CanvasRunStep } from '../../shared/records/workflow.ts';
import { withoutAbsentFields } from './columnValues.ts';

/** What a run step or a node says about its outputs by position. */
type OutputIndices = Partial<
  Pick<CanvasRunStep, 'selectedOutputIndex' | 'selectedOutputIndices' | 'dismissedOutputIndices' | 'manualOverrides'>
>;

/**
 * Lets what is chosen, hidden and repaired follow when outputs leave the list; otherwise it would all mean the next
 * pictures.
 */
export function moveOutputIndices<Owner extends OutputIndices>(owner: Owner, removed: number[]): Owner {
  const move = (index: number): number[] =>
    removed.includes(index) ? [] : [index - removed.filter((position) => position < index).length];
  const { selectedOutputIndex, selectedOutputIndices, dismissedOutputIndices, manualOverrides, ...others } = owner;
  const moved: OutputIndices = {
    selectedOutputIndex: typeof selectedOutputIndex === 'number' ? move(selectedOutputIndex)[0] : undefined,
    selectedOutputIndices: selectedOutputIndices?.flatMap(move),
    dismissedOutputIndices: dismissedOutputIndices?.flatMap(move),
    manualOverrides: manualOverrides?.flatMap((override) =>
      move(override.outputIndex).map((outputIndex) => ({ ...override, outputIndex })),
    ),
  };
  return { ...others, ...withoutAbsentFields(moved) } as Owner;
}
