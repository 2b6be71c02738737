/*
 * Frames the active layer so that it can be grabbed. findFrame picks from the state either a
 * rotated box with four corner handles, a warped outline with a circle at each corner, or nothing;
 * the components only draw what it returns. The pointer events come from useHandleEvents, and the
 * data attributes tell the handles apart.
 */
import { perspectiveCornerKeys } from '../../engine/geometry/perspective.ts';
import type { ImageLayer, PersonalCanvasDocument, TextLayer } from '../../engine/document/PersonalCanvasDocument.ts';
import { activeLayerOf } from '../activeLayerOf.ts';
import type { EditorState } from '../EditorState.ts';
import { useEditorState } from '../useEditor.ts';
import styles from './frames.module.css';
import { placeOnArtboard } from './placeOnArtboard.ts';
import { useHandleEvents } from './useHandleEvents.ts';

const handles = ['nw', 'ne', 'sw', 'se'];

/** The frame by which the active text or picture is moved, resized or warped. */
export function LayerFrame() {
  const frame = useEditorState(findFrame);
  const handleEvents = useHandleEvents();
  if (!frame) return null;
  // Only the result of warpFrame has corners, so this check also tells the two shapes apart for
  // the types.
  if ('corners' in frame) return <WarpedFrame {...frame} />;
  const { place, rotation, label } = frame;
  // The box turns about its top left corner, the point where it is placed.
  return (
    <div className={styles.layer} style={{ ...place, transform: `rotate(${rotation}deg)`, transformOrigin: '0 0' }}>
      <span>{label}</span>
      {handles.map((handle) => (
        <i key={handle} data-handle={handle} className={styles.handle} {...handleEvents} />
      ))}
    </div>
  );
}

/**
 * Gives null for a hidden layer, for kinds other than text and image, and for a tool that doesn't
 * act on the layer.
 */
function findFrame({ document, activeTool, zoom }: EditorState) {
  const layer = activeLayerOf(document);
  if ((layer?.kind !== 'text' && layer?.kind !== 'image') || !layer.visible) return null;
  if (layer.kind === 'image' && layer.perspective) {
    const isWarpTool = activeTool === 'move' || activeTool === 'image' || activeTool === 'perspective';
    return isWarpTool ? warpFrame(layer, document, zoom) : null;
  }
  // Besides the move tool, only the tool of the layer's own kind shows the box: with the text tool
  // active, a picture gets none.
  return activeTool === 'move' || activeTool === layer.kind ? boxFrame(layer, document) : null;
}

const boxFrame = (layer: TextLayer | ImageLayer, document: PersonalCanvasDocument) => ({
  place: placeOnArtboard(layer, document),
  rotation: layer.rotation,
  label: layer.kind === 'image' ? '图片' : '文字',
});

/**
 * Scales the corners from document to proxy size: x 2000 in a document 4000 wide with a proxy 1000
 * wide becomes 500. findFrame has checked that perspective is set.
 */
function warpFrame({ perspective }: ImageLayer, document: PersonalCanvasDocument, zoom: number) {
  const corners = perspectiveCornerKeys.map((key) => ({
    key,
    x: (perspective![key].x * document.proxyWidth) / document.width,
    y: (perspective![key].y * document.proxyHeight) / document.height,
  }));
  // The radius shrinks as the zoom grows, 2.5 at zoom 2, and stops growing below zoom 0.35, at
  // about 14.3.
  return { corners, radius: 5 / Math.max(0.35, zoom) };
}

function WarpedFrame({ corners, radius }: ReturnType<typeof warpFrame>) {
  const handleEvents = useHandleEvents();
  return (
    <svg className={styles.warped}>
      <polygon points={corners.map(({ x, y }) => `${x},${y}`).join(' ')} />
      {corners.map(({ key, x, y }) => (
        <circle key={key} data-corner={key} cx={x} cy={y} r={radius} {...handleEvents} />
      ))}
    </svg>
  );
}
