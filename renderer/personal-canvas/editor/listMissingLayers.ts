import type { PersonalCanvasLayer } from '../engine/document/PersonalCanvasDocument.ts';
import type { EditorState } from './EditorState.ts';

/** The layers that show nothing, or not all, because their files can't be read now. */
export const listMissingLayers = ({ document, rasterEngine: engine }: EditorState): PersonalCanvasLayer[] =>
  engine
    ? document.layers.filter(({ id, kind }) =>
        kind === 'image' ? !engine.getImageSource(id) : engine.missingTiles.has(id),
      )
    : [];

export const quoteLayerNames = (layers: readonly PersonalCanvasLayer[]): string =>
  layers.map(({ name }) => `“${name}”`).join('、');
