/*
 * Draws the reference pictures into a grid of equal cells, with a numbered head above each, so
 * that one image can carry them all. It needs at least one reference, because none would give zero
 * columns; `encodeAiEditPictures` calls it under that condition.
 */
import { createCanvas } from '../canvasPictures.ts';
import { loadOverlayImage } from '../loadOverlayImage.ts';

interface Reference {
  /** Of the note that it belongs to. */
  number: number;
  imagePath: string;
}

const cellWidth = 480;
const headHeight = 40;
const cellHeight = headHeight + cellWidth;

/** All reference pictures on one sheet, each under the number of its note. */
export async function drawReferenceBoard(references: readonly Reference[]): Promise<HTMLCanvasElement> {
  const { length: count } = references;
  // Five references give three columns and two rows, a sheet of 1440 × 1040; the empty cell keeps
  // the background colour.
  const columns = count <= 2 ? count : count <= 4 ? 2 : 3;
  const board = createCanvas(columns * cellWidth, Math.ceil(count / columns) * cellHeight);
  const context = board.getContext('2d');
  if (!context) throw new Error('无法读取参考图，请重新选择。');
  context.fillStyle = '#fffaf4';
  context.fillRect(0, 0, board.width, board.height);
  context.font = 'bold 22px sans-serif';
  context.textAlign = 'center';
  context.textBaseline = 'middle';
  for (const [index, { number, imagePath }] of references.entries()) {
    const x = (index % columns) * cellWidth;
    const y = Math.floor(index / columns) * cellHeight;
    context.fillStyle = '#e87924';
    context.fillRect(x, y, cellWidth, headHeight);
    context.fillStyle = 'white';
    context.fillText(`REF #${number}`, x + cellWidth / 2, y + headHeight / 2);

    const picture = await loadOverlayImage(imagePath);
    // Fits the whole picture into the square below the head and centres it, enlarging small ones.
    // A picture of 960 × 480 is drawn as 480 × 240, with 120 free above and below.
    const scale = Math.min(cellWidth / picture.naturalWidth, cellWidth / picture.naturalHeight);
    const width = Math.max(1, picture.naturalWidth * scale);
    const height = Math.max(1, picture.naturalHeight * scale);
    context.drawImage(picture, x + (cellWidth - width) / 2, y + headHeight + (cellWidth - height) / 2, width, height);
  }
  return board;
}
