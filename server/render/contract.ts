/** What the stand-in's models are asked to make. The server checks requests and keeps results; these only draw. */
export interface Renderers {
  /** `renderImage` of `renderImage.ts` */
  renderImage(request: ImageRequest, signal?: AbortSignal): Promise<Buffer>;
  /** `renderVideo` of `renderVideo.ts` */
  renderVideo(request: VideoRequest, signal?: AbortSignal): Promise<RenderedVideo>;
  /** `writePrompt` and `writeBatchPrompts` of `writePrompt.ts` */
  writePrompt(request: PromptRequest): Promise<string>;
  writeBatchPrompts(request: BatchPromptRequest): Promise<BatchPrompt[]>;
}

export interface ImageRequest {
  prompt: string;
  presetId?: string;
  /** "w:h" with whole numbers; the picture has exactly this ratio. */
  aspectRatio: string;
  /** The wished size as width × height in pixels. */
  area: number;
  format: 'png' | 'jpeg' | 'webp';
  transparent: boolean;
  purpose?: 'canvas_ai_edit' | 'ratio_outpaint';
  source?: Buffer;
  /** When the source was made here: the photo or the seed that it began with, and what was asked on the way. */
  origin?: { photo?: Buffer; seed?: string; prompts: string[] };
  /** A PNG of the source's size: transparent may change, opaque must stay. */
  mask?: Buffer;
  references: Buffer[];
  /** The same seed and request give the same picture. */
  seed: string;
  /** Which picture of a series of the same template this is, from 0: each looks different. */
  variant: number;
}

export interface VideoRequest {
  prompt: string;
  /** The first frame. */
  frame: Buffer;
  durationSeconds: number;
  resolution: '720p' | '1080p';
  /** "跟随首帧" or "w:h" */
  aspectRatio: string;
  audio: boolean;
}

export interface RenderedVideo {
  bytes: Buffer;
  mimeType: 'video/webm';
}

export interface PromptRequest {
  mediaType: 'image' | 'video' | 'text';
  productName: string;
  style: string;
  scene: string;
  extraRequirements: string;
  productImage?: Buffer;
  referenceImage?: Buffer;
}

/** A card of a canvas that wants a prompt of its own. */
export interface PromptTarget {
  nodeId: string;
  title?: string;
  currentPrompt?: string;
  requirements?: string;
}

export interface BatchPromptRequest extends Omit<PromptRequest, 'mediaType'> {
  targets: PromptTarget[];
}

/** One for each target, in their order. */
export interface BatchPrompt {
  nodeId: string;
  prompt: string;
}
