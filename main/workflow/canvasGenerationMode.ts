/** The runner and the page agree on what a node works from. */
export {
  nodeGenerationCapability as getCanvasImageCapability,
  nodeInputKind as getCanvasGenerationMode,
} from '../../shared/infiniteCanvas/nodeInputKind.ts';
