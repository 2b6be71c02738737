/** How wide the small copies of a picture are. The address of a picture with `width` as its query asks for one. */
export const smallCopyWidths: readonly number[] = [320, 640, 1280, 2560];
