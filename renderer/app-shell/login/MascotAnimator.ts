/*
 * Draws the robot's head from a sprite sheet, frame by frame, while it follows the pointer.
 * follow, reset and setSheet record what has changed and ask for an animation frame; the tick then
 * either turns the head a little further or faces it forward, and asks for another frame only if
 * more is to come. The imported motion functions decide which two sprites to show and how to blend
 * them. The result also goes to the element as data attributes and style properties.
 */
import { clamp } from '../../../shared/clamp.ts';
import eyes from '../../assets/login-mascot-eyes.json';
import { prefersReducedMotion } from '../../ui/prefersReducedMotion.ts';
import {
  centerBridgeFramesAt,
  directionFromPointer,
  type MascotBridgeState,
  restingBridgeState,
  spriteFramesAt,
  stepCenterBridge,
} from './mascotMotion.ts';

/**
 * Width and height of one sprite on the sheet. The canvas in LoginMascot has the same 240 by 240
 * pixels, so sprites are drawn unscaled.
 */
const cell = 240;
const cellsPerRow = 10;
const smoothingTime = 48;
/**
 * A longer gap between two frames counts as 32 ms, so the head does not leap after a pause.
 */
const longestStep = 32;
const restAfter = 10_000;
/** Blends closer than this to one frame show that frame alone. */
const negligible = 0.002;

/** Turns the robot's head towards the pointer. It works only while something moves. */
export class MascotAnimator {
  readonly #element: HTMLElement;
  readonly #canvas: HTMLCanvasElement;
  #sheet: CanvasImageSource | null = null;
  /** From the robot's middle, in halves of its size; null while there is no pointer to follow. */
  #pointer: { x: number; y: number } | null = null;
  /**
   * Trails behind #pointer; the direction of the head is taken from here.
   */
  #smoothed = { x: 0, y: 0 };
  #proximity = 0;
  #isCentered = true;
  #bridge: MascotBridgeState = restingBridgeState;
  /**
   * Names the picture now on the canvas; clearing it forces the next draw.
   */
  #drawn = '';
  /**
   * The id of the requested frame, or 0 for none, which requestAnimationFrame does not return as
   * an id.
   */
  #frame = 0;
  /**
   * Null while the loop is at rest, so that the rest does not count as elapsed time.
   */
  #lastTime: number | null = null;
  #restTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(element: HTMLElement, canvas: HTMLCanvasElement) {
    this.#element = element;
    this.#canvas = canvas;
  }

  setSheet(sheet: CanvasImageSource): void {
    this.#sheet = sheet;
    this.#wake();
  }

  follow({ clientX, clientY }: { clientX: number; clientY: number }): void {
    const box = this.#element.getBoundingClientRect();
    // The edges of the box lie at -1 and 1. With a left edge at 100 and a width of 200, a pointer
    // at 300 gives (300 - 100 - 100) / 100 = 1.
    const x = (clientX - box.left - box.width / 2) / (box.width / 2);
    const y = (clientY - box.top - box.height / 2) / (box.height / 2);
    const distance = Math.hypot(x, y);
    // A distant pointer is drawn in to a distance of 4 and keeps its direction: (6, 8) is 10 away,
    // so the scale of 0.4 makes it (2.4, 3.2).
    const scale = distance > 4 ? 4 / distance : 1;
    this.#pointer = { x: x * scale, y: y * scale };
    // Uses the distance before scaling: 1 in the middle, 0.5 at 1.7, and 0 from 3.4 on.
    this.#proximity = clamp(1 - distance / 3.4, 0, 1);
    this.stir();
    this.#wake();
  }

  /** Faces the viewer again, at once. */
  reset(): void {
    this.#pointer = null;
    this.#smoothed = { x: 0, y: 0 };
    this.#isCentered = true;
    this.#bridge = restingBridgeState;
    this.#drawn = '';
    this.#wake();
  }

  /** Somebody is there. */
  stir(): void {
    delete this.#element.dataset['resting'];
    clearTimeout(this.#restTimer);
    this.#restTimer = setTimeout(() => (this.#element.dataset['resting'] = ''), restAfter);
  }

  stop(): void {
    cancelAnimationFrame(this.#frame);
    clearTimeout(this.#restTimer);
  }

  #wake(): void {
    // Asks only when no frame is pending, so several pointer events between two frames lead to one
    // tick.
    this.#frame ||= requestAnimationFrame((time) => this.#tick(time));
  }

  #tick(time: number): void {
    // Cleared first, or #wake below would take this frame for one still pending and the loop would
    // end.
    this.#frame = 0;
    const elapsed = clamp(time - (this.#lastTime ?? time), 0, longestStep);
    const isFirst = this.#lastTime === null;
    this.#lastTime = time;
    const isMoving = this.#pointer && !prefersReducedMotion() ? this.#turn(this.#pointer, elapsed) : this.#face();
    // The first tick after a rest has no elapsed time and may find no movement, so with a pointer
    // present a second one always follows.
    if (isMoving || (isFirst && this.#pointer)) this.#wake();
    else this.#lastTime = null;
  }

  #face(): boolean {
    this.#bridge = restingBridgeState;
    this.#setProximity(0);
    this.#draw();
    return false;
  }

  /** Tells whether there is more to come. */
  #turn(pointer: { x: number; y: number }, elapsed: number): boolean {
    // Makes the speed independent of the frame rate. One step of 32 ms closes about 49 percent of
    // the gap, and two of 16 ms close 28 percent each time, which comes to the same.
    const share = 1 - Math.exp(-elapsed / smoothingTime);
    this.#smoothed.x += (pointer.x - this.#smoothed.x) * share;
    this.#smoothed.y += (pointer.y - this.#smoothed.y) * share;
    const { x, y } = this.#smoothed;
    const distance = Math.hypot(x, y);
    // Two thresholds, so that the head does not waver between them.
    this.#isCentered = this.#isCentered ? distance <= 0.35 : distance < 0.25;

    // Near the middle a tiny move swings the direction widely, so while the head is centered its
    // last route position remains the target.
    const target = this.#isCentered ? this.#bridge.routePosition : directionFromPointer(x, y, 0).spritePosition;
    const { phase, progress, routePosition } = stepCenterBridge(this.#bridge, target, this.#isCentered, elapsed);
    const isTurning =
      phase !== this.#bridge.phase ||
      progress !== this.#bridge.progress ||
      routePosition !== this.#bridge.routePosition;
    // Replaced only after the comparison above, which needs the former state.
    this.#bridge = { phase, progress, routePosition };
    this.#setProximity(this.#proximity);
    this.#draw();
    // The smoothed point only approaches the pointer, so a gap of up to 0.002 counts as arrived;
    // otherwise the loop would run on for no visible change.
    return isTurning || Math.hypot(pointer.x - x, pointer.y - y) > negligible;
  }

  #setProximity(proximity: number): void {
    this.#element.style.setProperty('--mascot-proximity', proximity.toFixed(3));
  }

  #draw(): void {
    const context = this.#canvas.getContext('2d');
    if (!this.#sheet || !context) return;
    const { phase, progress, routePosition } = this.#bridge;
    const isOnRing = phase === 'directional' || phase === 'aligning';
    // Worked out in the other phases as well, because #publish reports its position whichever
    // frames are drawn.
    const ring = spriteFramesAt(routePosition, isOnRing);
    const { firstFrame, nextFrame, blend } = isOnRing ? ring : centerBridgeFramesAt(progress);

    // The blend counts in steps of 0.002, so 0.5 becomes 250. An equal key means that the canvas
    // and the published values are already right.
    const key = `${firstFrame} ${nextFrame} ${Math.round(blend / negligible)}`;
    if (key === this.#drawn) return;
    this.#drawn = key;
    // Sprites are added to what is on the canvas, so remains of the last picture would shine
    // through.
    context.clearRect(0, 0, cell, cell);
    // A blend of 0.001 shows the first frame alone at full opacity, 0.3 shows the two at 0.7 and
    // 0.3, and 0.999 shows the next frame alone.
    if (blend < 1 - negligible) this.#drawFrame(context, firstFrame, blend <= negligible ? 1 : 1 - blend);
    if (blend > negligible) this.#drawFrame(context, nextFrame, blend >= 1 - negligible ? 1 : blend);
    // The published frame and its eye positions cannot be blended, so they follow the stronger of
    // the two.
    this.#publish(blend < 0.5 ? firstFrame : nextFrame, ring);
  }

  #drawFrame(context: CanvasRenderingContext2D, frame: number, opacity: number): void {
    // Frames run row by row, ten to a row: frame 23 begins at 3 * 240 = 720 from the left and 2 *
    // 240 = 480 from the top.
    const left = (frame % cellsPerRow) * cell;
    const top = Math.floor(frame / cellsPerRow) * cell;
    context.globalAlpha = opacity;
    // Added, so that two half-shown frames together are opaque.
    context.globalCompositeOperation = 'lighter';
    context.drawImage(this.#sheet!, left, top, cell, cell, 0, 0, cell, cell);
  }

  #publish(frame: number, ring: ReturnType<typeof spriteFramesAt>): void {
    const { phase, progress } = this.#bridge;
    Object.assign(this.#element.dataset, {
      spriteFrame: String(frame),
      spritePosition: ring.normalizedPosition.toFixed(2),
      topBridge: String(ring.usesTopBridge),
      centerBridge: String(phase === 'leaving' || phase === 'returning'),
      centerBridgeProgress: progress.toFixed(3),
      centerBridgePhase: phase,
    });
    const names = ['--left-eye-x', '--left-eye-y', '--right-eye-x', '--right-eye-y'];
    // Divided by the cell size, so the styles get a share of the picture: 60 becomes 0.25. A frame
    // without an entry gives 0.
    names.forEach((name, index) => this.#element.style.setProperty(name, `${(eyes[frame]?.[index] ?? 0) / cell}`));
  }
}
