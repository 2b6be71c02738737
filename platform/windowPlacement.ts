/** What a window has when it is not maximised. */
export const usualBounds = { left: 100, top: 60, width: 1320, height: 860 };

/** `prepareProfile` writes it before each start, so that the first window opens without a jump. */
export const firstPlacement = {
  maximized: true,
  left: usualBounds.left,
  top: usualBounds.top,
  right: usualBounds.left + usualBounds.width,
  bottom: usualBounds.top + usualBounds.height,
  work_area_left: 0,
  work_area_top: 0,
  work_area_right: 1920,
  work_area_bottom: 1040,
};
