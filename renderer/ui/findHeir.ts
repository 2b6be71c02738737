/** What stands in the place of something that these changes have removed: its successor, its neighbour or its list. */
export function findHeir(changes: readonly MutationRecord[], removed: Node): Node | null {
  const change = changes.find(({ removedNodes }) => [...removedNodes].some((node) => node.contains(removed)));
  if (!change) return null;
  const { target, previousSibling: before } = change;
  if (!target.isConnected) return findHeir(changes, target);
  const successor = findShown(before?.isConnected ? before.nextSibling : target.firstChild);
  return successor ?? findShown(before) ?? target;
}

/** The node or the next one behind it that is there for everybody. */
function findShown(node: Node | null): Node | null {
  return node instanceof Element && node.ariaHidden === 'true' ? findShown(node.nextSibling) : node;
}
