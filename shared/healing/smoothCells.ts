/**
 * Makes each cell the mean of the four around it, over and over, with what it is to stand above all of them together.
 * The numbers of a cell begin at four times its place.
 */
export function smoothCells(
  values: Float32Array,
  cells: ArrayLike<number>,
  neighbours: Int32Array,
  rounds: number,
  rises = new Float32Array(cells.length * 4),
): void {
  for (let round = 0; round < rounds; round += 1) {
    for (let index = 0; index < cells.length; index += 1) {
      const cell = cells[index]! * 4;
      const left = neighbours[index * 4]!;
      const right = neighbours[index * 4 + 1]!;
      const above = neighbours[index * 4 + 2]!;
      const below = neighbours[index * 4 + 3]!;
      for (let channel = 0; channel < 4; channel += 1) {
        const around =
          values[left + channel]! + values[right + channel]! + values[above + channel]! + values[below + channel]!;
        values[cell + channel] = (around + rises[index * 4 + channel]!) / 4;
      }
    }
  }
}
