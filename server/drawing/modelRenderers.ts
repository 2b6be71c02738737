import type { Renderers } from '../render/contract.ts';

/** The models behind the server. Their code is loaded when it is first needed, so that the server starts quickly. */
export const modelRenderers: Renderers = {
  renderImage: async (request) => (await import('../render/renderImage.ts')).renderImage(request),
  renderVideo: async (request) => (await import('../render/renderVideo.ts')).renderVideo(request),
  writePrompt: async (request) => (await import('../render/writePrompt.ts')).writePrompt(request),
  writeBatchPrompts: async (request) => (await import('../render/writePrompt.ts')).writeBatchPrompts(request),
};
