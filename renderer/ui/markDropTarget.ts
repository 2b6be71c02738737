import type { DragEvent } from 'react';

/** Shows that what is dragged would be taken here; of targets within each other, the innermost shows it. */
export const markDropTarget = ({ currentTarget }: DragEvent, isOver: boolean): void =>
  void currentTarget.toggleAttribute('data-drop-target', isOver);

/** For `onDragLeave`, which is also told of each step from one part of the target to another. */
export function leaveDropTarget(event: DragEvent): void {
  const { currentTarget, relatedTarget } = event;
  if (!(relatedTarget instanceof Node && currentTarget.contains(relatedTarget))) markDropTarget(event, false);
}
