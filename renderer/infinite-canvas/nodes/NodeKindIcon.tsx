/*
 * Draws the icon of a node kind at a given size, hidden from screen readers as mere decoration.
 */
import { createElement } from 'react';
import type { WorkflowNodeKind } from '../../../shared/records/workflow.ts';
import { getInfiniteNodeKindIcon } from './infiniteNodePalette.ts';

export const NodeKindIcon = ({ kind, size }: { kind: WorkflowNodeKind; size: number }) =>
  createElement(getInfiniteNodeKindIcon(kind), { size, 'aria-hidden': true });
