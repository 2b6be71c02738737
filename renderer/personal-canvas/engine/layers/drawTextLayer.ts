import type { TextLayer, TextLayerStyle } from '../document/PersonalCanvasDocument.ts';

/** In sizes of the font. */
export const textLineHeight = 1.28;
/** A Latin word or number with the space behind it, or any other single character. */
const tokenPattern = /[A-Za-z0-9]+(?:['’-][A-Za-z0-9]+)*\s*|./gsu;

export const textFontString = ({ fontStyle, fontSize, fontFamily }: TextLayerStyle): string =>
  `${fontStyle === 'bold' ? 700 : 400} ${Math.max(1, fontSize)}px ${fontFamily}`;

/** After the fonts of the system, the app's own: some computers have no Chinese ones. Its few emoji have no colours. */
const fallbackFonts = "'Segoe UI Emoji', 'Apple Color Emoji', 'Noto Color Emoji', 'Noto Sans SC Variable'";

/** The same text with letters for all that none of its own fonts can write. */
export const withFallbackFonts = (layer: TextLayer): TextLayer => ({
  ...layer,
  fontFamily: `${layer.fontFamily}, ${fallbackFonts}`,
});

/** Breaks between words and between Chinese characters; a word that is too wide stands alone. */
export function wrapTextLines(context: Pick<CanvasText, 'measureText'>, text: string, width: number): string[] {
  const maxWidth = Math.max(1, width);
  return text
    .replace(/\r\n?/g, '\n')
    .split('\n')
    .flatMap((paragraph) => {
      const lines: string[] = [];
      let line = '';
      for (const token of paragraph.match(tokenPattern) ?? []) {
        if (line && context.measureText(line + token).width > maxWidth) {
          lines.push(line.trimEnd());
          line = token.trimStart();
        } else {
          line += token;
        }
      }
      return [...lines, line.trimEnd()];
    });
}

/** Draws in document coordinates. The context's scale does not reach shadows, so it is given as well. */
export function drawTextLayer(context: CanvasRenderingContext2D, layer: TextLayer, scale = 1): void {
  context.save();
  context.translate(layer.x, layer.y);
  context.rotate((layer.rotation * Math.PI) / 180);
  context.font = textFontString(layer);
  context.textBaseline = 'top';
  context.textAlign = layer.align;
  context.fillStyle = layer.fill;
  context.strokeStyle = layer.stroke;
  context.lineJoin = 'round';
  context.lineWidth = Math.max(0, layer.strokeWidth);
  context.shadowColor = layer.shadowColor;
  context.shadowBlur = Math.max(0, layer.shadowBlur) * scale;
  const x = { left: 0, center: layer.width / 2, right: layer.width }[layer.align];
  wrapTextLines(context, layer.text, layer.width).forEach((line, index) => {
    const y = index * layer.fontSize * textLineHeight;
    if (layer.strokeWidth > 0 && layer.stroke !== 'transparent') context.strokeText(line, x, y, layer.width);
    context.fillText(line, x, y, layer.width);
  });
  context.restore();
}
