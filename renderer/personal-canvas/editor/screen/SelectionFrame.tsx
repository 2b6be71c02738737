/*
 * Draws the current selection in the way that suits its kind. Plain rectangles and ellipses become
 * a styled box, lassos an SVG path, and pixel or inverted selections are painted on a canvas. All
 * of them read the document's size from the state, to get from its coordinates to those of the
 * proxy.
 */
import { useEffect, useRef } from 'react';
import type { PersonalCanvasSelection } from '../../engine/selections/PersonalCanvasSelection.ts';
import { useEditorState } from '../useEditor.ts';
import styles from './frames.module.css';
import { findLineWidth, paintSelection } from './paintSelection.ts';
import { placeOnArtboard } from './placeOnArtboard.ts';

/** The selection, or the shape that is being dragged. */
export function SelectionFrame() {
  // The draft hides the stored selection for as long as it is set.
  const selection = useEditorState((state) => state.selectionDraft ?? state.document.selection);
  if (!selection) return null;
  // This check must come first: an inverted rectangle or lasso would otherwise be drawn as its
  // inside.
  if (selection.type === 'pixels' || selection.inverted) return <PixelSelection selection={selection} />;
  if (selection.type === 'lasso') return <LassoSelection selection={selection} />;
  return <ShapeSelection selection={selection} />;
}

/**
 * Narrows the selection to the named kinds, so that each component can read their own fields
 * without checking again.
 */
interface SelectionProps<Type extends PersonalCanvasSelection['type']> {
  selection: Extract<PersonalCanvasSelection, { type: Type }>;
}

function ShapeSelection({ selection }: SelectionProps<'rectangle' | 'ellipse'>) {
  // The feather is scaled like the picture, by the larger of the two ratios: 20 in a 4000 × 3000
  // document with a 1000 × 750 proxy gives a shadow of 5px.
  const { place, softness } = useEditorState(({ document }) => ({
    place: placeOnArtboard(selection, document),
    softness:
      selection.feather * Math.max(document.proxyWidth / document.width, document.proxyHeight / document.height),
  }));
  return (
    <div
      className={styles.selection}
      style={{
        ...place,
        borderRadius: selection.type === 'ellipse' ? '50%' : 0,
        filter: softness > 0 ? `drop-shadow(0 0 ${softness}px var(--personalization-accent))` : undefined,
      }}
    />
  );
}

function LassoSelection({ selection: { points } }: SelectionProps<'lasso'>) {
  // The viewBox has the document's size, so the points go in unscaled and the SVG stretches them
  // to its own box.
  const { width, height } = useEditorState(({ document }) => ({ width: document.width, height: document.height }));
  if (points.length < 2) return null;
  // Points (10, 20), (30, 40) and (50, 10) give "M10 20L30 40L50 10Z"; the Z draws the line back
  // to the start.
  const path = `M${points.map(({ x, y }) => `${x} ${y}`).join('L')}Z`;
  return (
    <svg viewBox={`0 0 ${width} ${height}`} preserveAspectRatio="none" className={styles.lasso}>
      <path d={path} />
      <path d={path} />
    </svg>
  );
}

/** Tints what is selected: a frame can't say that it is the outside. */
function PixelSelection({ selection }: { selection: PersonalCanvasSelection }) {
  const canvasRef = useRef<HTMLCanvasElement>(null);
  const size = useEditorState(({ document: { width, height, proxyWidth, proxyHeight } }) => ({
    width,
    height,
    proxyWidth,
    proxyHeight,
  }));
  // Selects the width and not the zoom, so a zoom step that leaves the width the same gives the
  // effect below no reason to paint again.
  const lineWidth = useEditorState(({ zoom }) => findLineWidth(zoom));
  useEffect(() => {
    if (canvasRef.current) paintSelection(canvasRef.current, selection, size, lineWidth);
  }, [selection, size, lineWidth]);
  return <canvas ref={canvasRef} className={styles.pixels} />;
}
