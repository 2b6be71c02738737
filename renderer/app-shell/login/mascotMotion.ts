import { clamp } from '../../../shared/clamp.ts';

// How the robot's head turns: by pure steps over the frames of its sprite sheet. Frames 0 to 74 form a ring on which
// the head looks around; from the front it gets there only over "up".

type MascotDirection =
  | 'center'
  | 'right'
  | 'down_right'
  | 'down'
  | 'down_left'
  | 'left'
  | 'up_left'
  | 'up'
  | 'up_right';

/** The frame in which the robot looks there. */
export const mascotPoses: Record<MascotDirection, number> = {
  center: 0,
  right: 22,
  down_right: 32,
  down: 38,
  down_left: 47,
  left: 56,
  up_left: 68,
  up: 74,
  up_right: 9,
};

/** Clockwise from the right, an eighth of a turn each. */
export const mascotDirections = [
  'right',
  'down_right',
  'down',
  'down_left',
  'left',
  'up_left',
  'up',
  'up_right',
] as const;

const ringLength = 75;
const eighthTurn = Math.PI / 4;
/** The directions' frames as one rising sequence, closed by the first one a round later. */
const ringPositions = [22, 32, 38, 47, 56, 68, 74, 84, 97];
/** Between up and up right the ring's own frames would show the front. */
const topBridge = [74, 75, 76, 77, 78, 79, 80, 81, 82, 83, 9];
const centerBridge = [0, 84, 85, 86, 87, 88, 89, 90, 91, 92, 93, 94, 95, 74];
/** Frame 61 is faulty. */
const upperLeft = [56, 57, 58, 59, 60, 62, 63, 64, 65, 66, 67, 68];
const centerBridgeTime = 220;

export interface MascotBridgeState {
  phase: 'center' | 'leaving' | 'directional' | 'aligning' | 'returning';
  /** From the front (0) to up (1). */
  progress: number;
  routePosition: number;
}

export const restingBridgeState: Readonly<MascotBridgeState> = { phase: 'center', progress: 0, routePosition: 74 };

/** Where to look for a pointer at (x, y) from the robot's middle. */
export function directionFromPointer(x: number, y: number, deadZone = 0.3) {
  if (Math.hypot(x, y) <= deadZone) return { direction: 'center' as const, spritePosition: 0, useTopBridge: false };
  const turn = (Math.atan2(y, x) / eighthTurn + 8) % 8;
  const sector = Math.floor(turn);
  const fraction = turn - sector;
  const from = ringPositions[sector] ?? 0;
  const to = ringPositions[sector + 1] ?? 0;
  return {
    direction: mascotDirections[(fraction < 0.5 ? sector : sector + 1) % 8] ?? 'right',
    spritePosition: from + (to - from) * fraction,
    useTopBridge: mascotDirections[sector] === 'up',
  };
}

/** Moves the short way round towards a place on the ring. */
function moveAlongRing(position: number, target: number, step: number) {
  const distance = target - position;
  const shortest = distance - ringLength * Math.round(distance / ringLength);
  const hasArrived = Math.abs(shortest) <= step + 1e-6;
  return { position: position + (hasArrived ? shortest : Math.sign(shortest) * step), hasArrived };
}

/** One step of the head's way between the front and a place on the ring. */
export function stepCenterBridge(
  state: MascotBridgeState,
  targetPosition: number,
  isTowardCenter: boolean,
  elapsedMs: number,
  framesPerMs = 0.08,
) {
  const next = isTowardCenter
    ? stepTowardCenter(state, elapsedMs, framesPerMs)
    : stepTowardRing(state, targetPosition, elapsedMs, framesPerMs);
  return {
    ...next,
    usesCenterBridge: next.phase === 'leaving' || next.phase === 'returning',
    centerBridgePosition: next.progress,
  };
}

function stepTowardCenter(state: MascotBridgeState, elapsedMs: number, framesPerMs: number): MascotBridgeState {
  if (state.phase === 'center') return restingBridgeState;
  if (state.phase === 'directional' || state.phase === 'aligning') {
    const { position, hasArrived } = moveAlongRing(state.routePosition, mascotPoses.up, elapsedMs * framesPerMs);
    return hasArrived
      ? { phase: 'returning', progress: 1, routePosition: mascotPoses.up }
      : { phase: 'aligning', progress: 1, routePosition: position };
  }
  const progress = state.progress - elapsedMs / centerBridgeTime;
  return progress <= 0 ? restingBridgeState : { phase: 'returning', progress, routePosition: mascotPoses.up };
}

function stepTowardRing(
  state: MascotBridgeState,
  target: number,
  elapsedMs: number,
  framesPerMs: number,
): MascotBridgeState {
  const isOnRing = state.phase === 'directional' || state.phase === 'aligning';
  const progress = isOnRing ? 1 : Math.min(1, state.progress + elapsedMs / centerBridgeTime);
  if (progress < 1) return { phase: 'leaving', progress, routePosition: mascotPoses.up };
  const start = isOnRing ? state.routePosition : mascotPoses.up;
  const { position } = moveAlongRing(start, target, elapsedMs * framesPerMs);
  return { phase: 'directional', progress, routePosition: position };
}

const wrap = (position: number) => ((position % ringLength) + ringLength) % ringLength;

/** The position counted on from "up", so that the stretch from there to "up right" reads 74 to 84. */
function positionFromUp(position: number): number {
  const shifted = mascotPoses.up + wrap(position - mascotPoses.up);
  return shifted - ringLength >= 73.5 ? shifted - ringLength : shifted;
}

/** Two frames and how far the second one shows. */
function pickFrames(frames: readonly number[], fraction: number) {
  const place = fraction * (frames.length - 1);
  const index = Math.floor(place);
  const firstFrame = frames[index] ?? 0;
  return { firstFrame, nextFrame: frames[index + 1] ?? firstFrame, blend: place - index };
}

export function centerBridgeFramesAt(progress: number) {
  return pickFrames(centerBridge, progress);
}

export function spriteFramesAt(position: number, isTopBridgeAllowed: boolean) {
  const normalizedPosition = wrap(position);
  const usesTopBridge = isTopBridgeAllowed && positionFromUp(position) <= 84;
  if (usesTopBridge) {
    const fraction = clamp((positionFromUp(position) - 74) / 10, 0, 1);
    return { ...pickFrames(topBridge, fraction), normalizedPosition, usesTopBridge };
  }
  if (normalizedPosition >= 56 && normalizedPosition <= 68) {
    return { ...pickFrames(upperLeft, (normalizedPosition - 56) / 12), normalizedPosition, usesTopBridge };
  }
  const firstFrame = Math.floor(normalizedPosition);
  return {
    firstFrame,
    nextFrame: (firstFrame + 1) % ringLength,
    blend: normalizedPosition - firstFrame,
    normalizedPosition,
    usesTopBridge,
  };
}
