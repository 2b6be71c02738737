/*
 * Turns models, points, times and file paths into the strings that the assistant's views show,
 * with fallbacks for values that are unknown or unreadable.
 */
import { modelKey } from '../../../shared/imageModelChoices.ts';
import { unknownBalance } from '../../page/walletPoints.ts';
import type { PromptModelSelection } from '../../page/promptModels.ts';

/** The value of a model in the list. */
export const promptModelKey = (model: PromptModelSelection): string => modelKey(model);

/**
 * Built once and reused, as creating a formatter costs far more than using it. Times come out in
 * the computer's own time zone.
 */
const dateTime = new Intl.DateTimeFormat('zh-CN', {
  year: 'numeric',
  month: '2-digit',
  day: '2-digit',
  hour: '2-digit',
  minute: '2-digit',
});

/**
 * Unknown differs from zero: null gives the text for an unknown balance, while -5 gives "0 积分" and
 * 1234 gives "1,234 积分".
 */
export function formatPromptPoints(points: number | null): string {
  return points === null ? unknownBalance : `${Math.max(0, points).toLocaleString('zh-CN')} 积分`;
}

/**
 * The check comes first because formatting an invalid date throws a RangeError.
 */
export function formatPromptHistoryTime(time: string): string {
  const date = new Date(time);
  return Number.isNaN(date.getTime()) ? time : dateTime.format(date);
}

/**
 * Answers an empty string where there is no window, instead of failing on it.
 */
export function toPromptImageUrl(path: string): string {
  return typeof window === 'undefined' ? '' : window.lensmora.toFileUrl(path);
}
