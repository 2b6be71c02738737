import { smoothCells } from '../../../../shared/healing/smoothCells.ts';

/** What a cell of a field is: left out of the work, given, or to be found. */
export const cellStates = { ignored: 0, known: 1, open: 2 } as const;

/** Cells of four numbers each. */
interface Field {
  width: number;
  height: number;
  values: Float32Array;
  states: Uint8Array;
}

const smoothingRounds = 4;

/** Fills the open cells in place with a smooth surface that is hung into the known ones. */
export function spreadInward(field: Field): void {
  const { width, values, states } = field;
  const open = listOpenCells(states);
  if (open.length === 0 || !states.includes(cellStates.known)) return;
  const coarse = halveField(field);
  spreadInward(coarse);
  for (const cell of open) {
    const from = ((Math.floor(cell / width) >> 1) * coarse.width + ((cell % width) >> 1)) * 4;
    for (let channel = 0; channel < 4; channel += 1) values[cell * 4 + channel] = coarse.values[from + channel]!;
  }
  smoothCells(values, open, listNeighbours(field, open), smoothingRounds);
}

/** Where the values of the four cells around each cell begin; the cell itself stands in for one that is left out. */
function listNeighbours({ width, height, states }: Field, cells: readonly number[]): Int32Array {
  const neighbours = new Int32Array(cells.length * 4);
  cells.forEach((cell, index) => {
    const x = cell % width;
    neighbours[index * 4] = 4 * (x > 0 && states[cell - 1] ? cell - 1 : cell);
    neighbours[index * 4 + 1] = 4 * (x < width - 1 && states[cell + 1] ? cell + 1 : cell);
    neighbours[index * 4 + 2] = 4 * (cell >= width && states[cell - width] ? cell - width : cell);
    neighbours[index * 4 + 3] = 4 * (cell < width * (height - 1) && states[cell + width] ? cell + width : cell);
  });
  return neighbours;
}

function listOpenCells(states: Uint8Array): number[] {
  const cells: number[] = [];
  for (let cell = 0; cell < states.length; cell += 1) if (states[cell] === cellStates.open) cells.push(cell);
  return cells;
}

/** Each cell of the half-size field is the mean of the known ones among its four. */
function halveField({ width, height, values, states }: Field): Field {
  const halfWidth = Math.ceil(width / 2);
  const halfHeight = Math.ceil(height / 2);
  const half = {
    width: halfWidth,
    height: halfHeight,
    values: new Float32Array(halfWidth * halfHeight * 4),
    states: new Uint8Array(halfWidth * halfHeight),
  };
  const counts = new Uint8Array(halfWidth * halfHeight);
  for (let cell = 0; cell < states.length; cell += 1) {
    if (states[cell] === cellStates.ignored) continue;
    const target = (Math.floor(cell / width) >> 1) * halfWidth + ((cell % width) >> 1);
    if (states[cell] === cellStates.open) {
      half.states[target] ||= cellStates.open;
      continue;
    }
    half.states[target] = cellStates.known;
    counts[target]! += 1;
    for (let channel = 0; channel < 4; channel += 1) half.values[target * 4 + channel]! += values[cell * 4 + channel]!;
  }
  for (let cell = 0; cell < counts.length; cell += 1) {
    for (let channel = 0; channel < 4; channel += 1) half.values[cell * 4 + channel]! /= counts[cell] || 1;
  }
  return half;
}
