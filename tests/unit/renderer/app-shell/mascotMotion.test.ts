/*
 * Checks the arithmetic behind a head that looks toward the pointer: turning an offset into a
 * sprite position, stepping between the front view and a direction, and picking the two frames to
 * blend.
 */
import { expect, test } from 'vitest';
import {
  directionFromPointer,
  type MascotBridgeState,
  restingBridgeState,
  spriteFramesAt,
  stepCenterBridge,
} from '../../../../renderer/app-shell/login/mascotMotion.ts';

// y grows downwards, and positions rise clockwise from right at 22 over down at 38 and left at 56
// to up at 74. An offset as small as (0.2, 0.2) still counts as the centre.
test.each([
  [1, 0, 'right', 22],
  [1, 1, 'down_right', 32],
  [0, 1, 'down', 38],
  [-1, 0, 'left', 56],
  [0, -1, 'up', 74],
  [1, -1, 'up_right', 84],
  [0.2, 0.2, 'center', 0],
])('a pointer at (%d, %d) is %s', (x, y, direction, position) => {
  const result = directionFromPointer(x, y);
  expect(result.direction).toBe(direction);
  expect(result.spritePosition).toBeCloseTo(position);
});

/** The phases that the head passes on its way, and the frames that are seen. */
function play(state: MascotBridgeState, target: number, isTowardCenter: boolean) {
  const phases: string[] = [];
  const frames = new Set<number>();
  // A hundred steps are enough for the turns tested here to finish. A phase is noted only when it
  // differs from the one before.
  for (let step = 0; step < 100; step++) {
    state = stepCenterBridge(state, target, isTowardCenter, 16);
    if (phases.at(-1) !== state.phase) phases.push(state.phase);
    if (state.phase === 'directional') frames.add(spriteFramesAt(state.routePosition, true).firstFrame);
  }
  return { state, phases, frames };
}

test('the head turns from the front over "up" and the short way round, and back the same way', () => {
  const away = play(restingBridgeState, 22, false);
  expect(away.phases).toEqual(['leaving', 'directional']);
  expect(spriteFramesAt(away.state.routePosition, true)).toMatchObject({ firstFrame: 22, blend: 0 });
  // The head leaves over "up" at 74. The long way from there to 22 would pass 56, which is left,
  // and 0 is the front view, which must not flash up during the turn.
  expect([...away.frames]).not.toContain(0);
  expect([...away.frames]).not.toContain(56);
  // The way back starts from the state reached above, not from rest.
  expect(play(away.state, 22, true).phases).toEqual(['aligning', 'returning', 'center']);
});

test('the faulty frame is never shown', () => {
  // Steps of a tenth also hit positions between two frames, so 61 is ruled out both as the first
  // frame and as the one blended in.
  for (let position = 0; position < 75; position += 0.1) {
    const { firstFrame, nextFrame } = spriteFramesAt(position, false);
    expect([firstFrame, nextFrame]).not.toContain(61);
  }
});
