/*
 * Cuts raster strokes into commands with one patch each and puts them together again, by their ids
 * alone. The first part keeps the stroke's id "a", and the next ones are called "a#1" and "a#2".
 * Parts are only joined while they are neighbours in the stack.
 */
import { type HistoryCommand, listPatches, withPatches } from '../engine/history/HistoryCommand.ts';

/** A stored step has one part of a layer. A stroke in several parts takes as many, and the ids tell which belong together. */
export const splitStrokes = (stack: readonly HistoryCommand[]): HistoryCommand[] =>
  stack.flatMap((command): HistoryCommand[] =>
    command.kind === 'raster-patch'
      ? listPatches(command).map((patch, part) => ({
          ...withPatches(command, [patch]),
          id: part > 0 ? `${command.id}#${part}` : command.id,
        }))
      : [command],
  );

export function joinStrokes(stack: readonly HistoryCommand[]): HistoryCommand[] {
  const joined: HistoryCommand[] = [];
  for (const [index, command] of stack.entries()) {
    const stroke = joined.at(-1);
    // Looks at the neighbour in the input, as the joined stroke has lost its suffix. With "a#2",
    // "a#1", "a", the joined id is "a" after two parts, and comparing it with the last "a" would
    // keep that part out.
    const isPart = index > 0 && isOneStroke(stack[index - 1]!.id, command.id);
    if (isPart && stroke?.kind === 'raster-patch' && command.kind === 'raster-patch') {
      const patches = [...listPatches(stroke), command.patch];
      joined[joined.length - 1] = { ...withPatches(stroke, patches), id: readStrokeId(command.id) };
    } else {
      joined.push(command);
    }
  }
  return joined;
}

const readStrokeId = (id: string): string => id.replace(/#\d+$/, '');

const isOneStroke = (id: string, other: string): boolean => id !== other && readStrokeId(id) === readStrokeId(other);
