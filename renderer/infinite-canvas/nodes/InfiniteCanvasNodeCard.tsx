/*
 * Draws one workflow node as a focusable card and turns pointer, keyboard, typing and drop events
 * into calls on the canvas's `stage`, `nodes` and `saving`. The node and its size are looked up by
 * id in the canvas state, then handed to the header, body, results, side menus and ports. A press
 * passes through three handlers in turn: the capturing one deals with Ctrl or Cmd, the next may
 * start a drag, and the click at the end selects unless one of the earlier steps has ruled it out.
 */
import { type MouseEvent, type SyntheticEvent, useEffect, useRef } from 'react';
import { isModelNodeKind } from '../../../shared/infiniteCanvas/infiniteCanvasPorts.ts';
import { classNames } from '../../ui/classNames.ts';
import corners from '../../ui/corners.module.css';
import { createImageDropTarget } from '../stage/imageDrags.ts';
import { deriveStageNodes } from '../stage/stageNodes.ts';
import { useCanvas, useCanvasState } from '../useCanvas.ts';
import styles from './InfiniteCanvasNodeCard.module.css';
import { NodeCardBody } from './NodeCardBody.tsx';
import { NodeCardHeader } from './NodeCardHeader.tsx';
import { NodePorts } from './NodePorts.tsx';
import { NodeResults } from './NodeResults.tsx';
import { NodeRunButton } from './NodeRunButton.tsx';
import { NodeSideMenus } from './NodeSideMenus.tsx';

/**
 * Joined once, as the names are the same for every chosen card.
 */
const chosenCorners = classNames(corners.around, corners.nodeCard, corners.chosen);

/** What stands in an action area is used there: it neither moves nor selects the card. */
const isAction = ({ target }: { target: EventTarget }): boolean =>
  target instanceof Element && target.closest('[data-card-action]') !== null;

/** One node of the workflow, with its settings and its results. Where it lies is not its business. */
export function InfiniteCanvasNodeCard({ id }: { id: string }) {
  const { stage, nodes, saving } = useCanvas();
  // Gives undefined when the id is not among the stage's nodes, and the card then draws nothing.
  // Of `rect` only the size is taken.
  const card = useCanvasState((state) => {
    const stageNode = deriveStageNodes(state).get(id);
    if (!stageNode) return undefined;
    const { node, rect, connectedInputPorts } = stageNode;
    return { node, width: rect.width, height: rect.height, connectedInputPorts };
  });
  // A node counts as selected whether it is the single selection or one of several.
  const isSelected = useCanvasState(
    ({ selectedNodeId, selectedNodeIds }) => selectedNodeId === id || selectedNodeIds.includes(id),
  );
  // Carries a note from the press to the click that follows it. A ref will do, as nothing drawn
  // depends on it.
  const ignoresClick = useRef(false);
  // A field that disappears doesn't tell that it was left.
  useEffect(() => () => saving.noteTyping(id, false), [saving, id]);
  if (!card) return null;
  const { node, width, height, connectedInputPorts } = card;
  const { kind, status, error } = node;
  const isUpload = kind === 'upload';

  // A plain choice of an upload node also asks for its picture, while an additive one only
  // selects.
  const choose = (isAdditive: boolean): void => {
    stage.selectCanvasNode(id, isAdditive);
    if (isUpload && !isAdditive) void nodes.pickUploadNodeImage(id);
  };
  const click = (event: MouseEvent): void => {
    const isIgnored = ignoresClick.current || stage.shouldSuppressClick() || isAction(event);
    // Cleared at once so that one press swallows one click. A click from the keyboard has no press
    // before it that would reset the note.
    ignoresClick.current = false;
    if (!isIgnored) choose(false);
  };

  const noteTyping = ({ type, target }: SyntheticEvent): void => {
    // Else only the window was left.
    const isMoved = type === 'input' || document.activeElement !== target;
    // Leaving a field moves the focus off it, but when the whole window loses focus the field
    // remains `activeElement`, and typing is not reported as over.
    if (isMoved && target instanceof HTMLTextAreaElement) saving.noteTyping(id, type === 'input');
  };

  return (
    // oxlint-disable-next-line jsx-a11y/click-events-have-key-events, jsx-a11y/no-noninteractive-element-interactions -- the card's buttons and fields work with the keyboard
    <article
      aria-label={node.title}
      // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- chosen with Enter, it takes the canvas's keys
      tabIndex={0}
      data-stage-part
      data-kind={kind}
      data-status={status}
      data-selected={isSelected || undefined}
      className={classNames(styles.card, isSelected && chosenCorners)}
      style={{ width, height }}
      onPointerDownCapture={(event) => {
        // Set anew on every press, so a modified press that never became a click can't swallow a
        // later one.
        ignoresClick.current = event.button === 0 && (event.ctrlKey || event.metaKey);
        // Selected here in the capture phase, before the card's content sees the press. The click
        // is then ignored, or its plain `choose` would replace the additive selection.
        if (ignoresClick.current) stage.selectCanvasNode(id, true);
      }}
      onPointerDown={(event) => {
        if (!isAction(event)) stage.startNodeDrag(event, id);
      }}
      onClick={click}
      onInput={noteTyping}
      onBlur={noteTyping}
      onKeyDown={({ key, target, currentTarget, ctrlKey, metaKey }) => {
        // Enter counts only on the card itself; pressed in a field or on a button inside, it
        // bubbles up with another target.
        if (key === 'Enter' && target === currentTarget) choose(ctrlKey || metaKey);
      }}
      onContextMenu={(event) => stage.openNodeContextMenu(event, node)}
      {...(isUpload && createImageDropTarget((paths) => void nodes.dropUploadNodeImage(id, paths)))}
    >
      <NodeCardHeader node={node} />
      <NodeCardBody node={node} width={width} promptInputConnected={connectedInputPorts.includes('prompt')} />
      {error && <p className={styles.error}>{error}</p>}
      {isModelNodeKind(kind) && <NodeRunButton id={id} />}
      <NodeResults node={node} />
      <NodeSideMenus node={node} />
      <NodePorts node={node} connectedInputPorts={connectedInputPorts} />
    </article>
  );
}
