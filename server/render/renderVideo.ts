import sharp from 'sharp';
import { chooseMovement, type View } from './chooseMovement.ts';
import type { RenderedVideo, VideoRequest } from './contract.ts';
import { extendPicture } from './extendPicture.ts';
import { fromRaster, type Raster, readRaster } from './Raster.ts';
import type { Size } from './pictureSize.ts';
import softPad from './softPad.json' with { type: 'json' };
import { type OpusTrack, writeWebm } from './writeWebm.ts';

/** Enlargement of the first frame from which all views are taken. */
const detail = 1.25;

const sound: OpusTrack = {
  head: Buffer.from(softPad.head, 'base64'),
  packets: softPad.packets.map((packet) => Buffer.from(packet, 'base64')),
  packetMilliseconds: 20,
};

/** A film of a camera that moves over the first frame. */
export async function renderVideo(request: VideoRequest): Promise<RenderedVideo> {
  const { prompt, durationSeconds, audio } = request;
  const move = chooseMovement(prompt);
  const size = await filmSize(request);
  const whole = await extendPicture(
    request.frame,
    `${size.width}:${size.height}`,
    Math.max(size.width, size.height) * detail,
  );
  const [width, height] = [Math.round(size.width * detail), Math.round(size.height * detail)];
  const still = await readRaster(fromRaster(await readRaster(whole)).resize(width, height, { fit: 'fill' }));

  const framesPerSecond = durationSeconds > 10 ? 15 : 24;
  const count = Math.round(durationSeconds * framesPerSecond);
  const frames: Buffer[] = [];
  let next = 0;
  const draw = async (): Promise<void> => {
    while (next < count) {
      const index = next++;
      const time = index / Math.max(1, count - 1);
      frames[index] = await drawFrame(still, move(time * time * (3 - 2 * time)), size);
    }
  };
  await Promise.all([draw(), draw(), draw(), draw()]);
  const film = { frames, framesPerSecond, ...size, ...(audio ? { sound } : {}) };
  return { bytes: writeWebm(film), mimeType: 'video/webm' };
}

const even = (length: number): number => 2 * Math.round(length / 2);

/** The short edge has the resolution, and both are even, as the codec wants them. */
async function filmSize({ frame, aspectRatio, resolution }: VideoRequest): Promise<Size> {
  const { autoOrient } = await sharp(frame).metadata();
  const [across, down] = aspectRatio.split(':').map(Number);
  const asked = across && down ? across / down : autoOrient.width / autoOrient.height;
  const ratio = Math.min(2.4, Math.max(1 / 2.4, asked));
  const short = resolution === '1080p' ? 1080 : 720;
  return ratio >= 1 ? { width: even(short * ratio), height: short } : { width: short, height: even(short / ratio) };
}

/** One view as a VP8 key frame, placed to fractions of a pixel so that slow movements don't tremble. */
async function drawFrame(still: Raster, view: View, { width, height }: Size): Promise<Buffer> {
  const margin = 3;
  const [across, down] = [still.width - margin, still.height - margin];
  const scale = Math.max(width / across, height / down) * view.zoom;
  const left = (across - width / scale) * view.x;
  const top = (down - height / scale) * view.y;
  const [column, row] = [Math.floor(left), Math.floor(top)];
  const region = {
    left: column,
    top: row,
    width: Math.min(still.width - column, Math.ceil(width / scale) + margin),
    height: Math.min(still.height - row, Math.ceil(height / scale) + margin),
  };
  const enlarged = fromRaster(still)
    .extract(region)
    .affine([scale, 0, 0, scale], { odx: (column - left) * scale, ody: (row - top) * scale, interpolator: 'bilinear' });
  const seen = fromRaster(await readRaster(enlarged)).extract({ left: 0, top: 0, width, height });
  const webp = await seen.webp({ quality: 76, effort: 0 }).toBuffer();
  return readKeyFrame(webp);
}

/** A lossy WebP picture holds exactly one VP8 key frame. */
function readKeyFrame(webp: Buffer): Buffer {
  for (let at = 12; at + 8 <= webp.length;) {
    const length = webp.readUInt32LE(at + 4);
    if (webp.toString('latin1', at, at + 4) === 'VP8 ') return webp.subarray(at + 8, at + 8 + length);
    at += 8 + length + (length & 1);
  }
  throw new Error('The picture holds no key frame.');
}
