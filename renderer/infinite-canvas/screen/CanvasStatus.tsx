/*
 * Shows the canvas's status message in a floating box with a close button. The text comes from the
 * canvas state, and the box is drawn only while that text isn't empty; closing passes an empty
 * text to `showCanvasMessage`.
 */
import { X } from 'lucide-react';
import { IconButton } from '../../ui/IconButton.tsx';
import { classNames } from '../../ui/classNames.ts';
import { useCanvas, useCanvasState } from '../useCanvas.ts';
import styles from './CanvasStatus.module.css';

/** What the canvas has to say, until the next message or until it is closed. */
export function CanvasStatus() {
  const { showCanvasMessage } = useCanvas();
  // The serial is the key of the box: a new serial mounts a new element even if the text is the
  // same. The outer status region stays mounted, with or without a message.
  const { statusMessage, serial } = useCanvasState((state) => ({
    statusMessage: state.statusMessage,
    serial: state.statusMessageSerial,
  }));
  return (
    <div role="status" className={styles.place}>
      {statusMessage && (
        <div key={serial} className={classNames('floating', styles.message)}>
          <span>{statusMessage}</span>
          <IconButton
            icon={X}
            label="关闭提示"
            size="small"
            onPointerDown={(event) => event.stopPropagation()}
            onClick={() => showCanvasMessage('')}
          />
        </div>
      )}
    </div>
  );
}
