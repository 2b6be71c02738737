/*
 * Makes a WebM film out of one still picture by moving a camera over it. The picture is brought to
 * the film's proportions, enlarged by `detail`, lit if the prompt wishes for it, and then sampled
 * once per frame along the movement chosen from the same prompt. The frames gather in memory and
 * are written at the end, with the sound track if audio is asked for.
 */
import sharp from 'sharp';
import { castLight } from './castLight.ts';
import { chooseMovement, readFilmWishes } from './chooseMovement.ts';
import type { RenderedVideo, VideoRequest } from './contract.ts';
import { createCamera } from './createCamera.ts';
import { extendPicture } from './extendPicture.ts';
import { fromRaster, readRaster } from './Raster.ts';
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
  // The enlarged size is forced here to the pixel; `fill` stretches the small remainder instead of
  // cropping it.
  const frame = await readRaster(fromRaster(await readRaster(whole)).resize(width, height, { fit: 'fill' }));
  const { light } = readFilmWishes(prompt);
  const still = light ? await readRaster(await castLight(frame, light)) : frame;

  const film = await createCamera(still, size);

  // Long films get fewer frames per second: 10 seconds make 240 frames, 12 seconds 180.
  const framesPerSecond = durationSeconds > 10 ? 15 : 24;
  const count = Math.round(durationSeconds * framesPerSecond);
  const frames: Buffer[] = [];
  let next = 0;
  // Four of these run side by side. Each takes its index before it waits, so no frame is drawn
  // twice, and storing by index keeps the order whichever finishes first.
  const draw = async (): Promise<void> => {
    while (next < count) {
      const index = next++;
      const time = index / Math.max(1, count - 1);
      // Eases in and out: a quarter of the time gives 0.156 of the way, half gives 0.5.
      frames[index] = await film(move(time * time * (3 - 2 * time)));
    }
  };
  await Promise.all([draw(), draw(), draw(), draw()]);
  const track = { frames, framesPerSecond, ...size, ...(audio ? { sound } : {}) };
  return { bytes: writeWebm(track), mimeType: 'video/webm' };
}

const even = (length: number): number => 2 * Math.round(length / 2);

/** The short edge has the resolution, and both are even, as the codec wants them. */
async function filmSize({ frame, aspectRatio, resolution }: VideoRequest): Promise<Size> {
  const { autoOrient } = await sharp(frame).metadata();
  const [across, down] = aspectRatio.split(':').map(Number);
  // A ratio without two numbers above falls back to that of the upright picture.
  const asked = across && down ? across / down : autoOrient.width / autoOrient.height;
  const ratio = Math.min(2.4, Math.max(1 / 2.4, asked));
  const short = resolution === '1080p' ? 1080 : 720;
  // 16:9 at 720 gives 1280 by 720; 3:1 is held to 2.4 and gives 1728 by 720.
  return ratio >= 1 ? { width: even(short * ratio), height: short } : { width: short, height: even(short / ratio) };
}
