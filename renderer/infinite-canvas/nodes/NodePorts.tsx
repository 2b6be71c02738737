/*
 * Draws the ports of a node as buttons and shows which of them could take the connection being
 * made. The port picked first lives in the canvas state as connectingPort, so picking one on a
 * card changes the ports on other cards too. Clicks are handed to the stage, which gets both node
 * and port.
 */
import { areInfiniteCanvasPortsCompatible } from '../../../shared/infiniteCanvas/infiniteCanvasPorts.ts';
import type { WorkflowNode } from '../../../shared/records/workflow.ts';
import { type CanvasPort, isPortVisible, nodePortDescriptors, portAnchorFraction } from '../stage/canvasPorts.ts';
import { useCanvas, useCanvasState } from '../useCanvas.ts';
import styles from './NodePorts.module.css';

interface NodePortsProps {
  node: WorkflowNode;
  connectedInputPorts: readonly string[];
}

/** Inputs on the left edge of the card, outputs on the right. */
export function NodePorts({ node, connectedInputPorts }: NodePortsProps) {
  const { stage } = useCanvas();
  const connectingPort = useCanvasState((state) => state.connectingPort);
  // The anchors below are worked out from this filtered list, not from all ports of the kind.
  const ports = nodePortDescriptors(node.kind).filter((port) =>
    isPortVisible(port, connectedInputPorts, connectingPort?.dataType),
  );
  // With nothing picked, no port is faded. Once one is, only inputs of a compatible type stay
  // bright, along with the picked output itself.
  const canTake = ({ direction, dataType }: CanvasPort): boolean =>
    connectingPort === null ||
    (direction === 'in' && areInfiniteCanvasPortsCompatible(connectingPort.dataType, dataType));
  return ports.map((port) => {
    const { id, label, direction, dataType } = port;
    const isPicked = direction === 'out' && connectingPort?.nodeId === node.id && connectingPort.port === id;
    return (
      <button
        key={`${direction}:${id}`}
        type="button"
        data-card-action
        data-direction={direction}
        data-type={dataType}
        data-faded={(!isPicked && !canTake(port)) || undefined}
        aria-pressed={isPicked}
        aria-label={`${node.title} ${label} ${dataType}`}
        title={`${label} / ${dataType}`}
        className={styles.port}
        style={{ top: `${portAnchorFraction(ports, id, direction) * 100}%` }}
        onClick={() => stage.handlePortClick(node, port)}
        onContextMenu={(event) => {
          if (direction === 'in') stage.openInputContextMenu(event, node.id, id);
        }}
      >
        <span />
      </button>
    );
  });
}
