/*
 * Keeps the widths of the two side panels in page storage as JSON and brings them into range when
 * they are read.
 */
import { keep, panelWidthStorageKeys, readRecord } from '../../page/pageStorage.ts';
import { clamp } from '../../../shared/clamp.ts';

/** Of the two panels beside the picture, in pixels of the screen. */
export interface PersonalPanelWidths {
  left: number;
  right: number;
}

export const defaultPanelWidths: PersonalPanelWidths = { left: 248, right: 300 };

/**
 * Missing, zero or non-numeric widths take the default before the limits apply: a left width of 0
 * gives 248, one of 100 gives 206.
 */
export const clampPanelWidths = ({ left, right }: { left?: unknown; right?: unknown }): PersonalPanelWidths => ({
  left: clamp(Math.round(Number(left) || defaultPanelWidths.left), 206, 420),
  right: clamp(Math.round(Number(right) || defaultPanelWidths.right), 240, 460),
});

export const readPanelWidths = (): PersonalPanelWidths =>
  clampPanelWidths(readRecord(panelWidthStorageKeys.personal) ?? defaultPanelWidths);

export const storePanelWidths = (widths: PersonalPanelWidths): void =>
  keep(panelWidthStorageKeys.personal, JSON.stringify(widths));
