/*
 * Defines the metrics that the usage views can switch between, with the colours, labels and number
 * formats they share. Each metric carries its own `read`, so chart, ranking and peak work for any
 * metric without telling them apart.
 */
import type { UsageStats } from '../../../shared/records/wallet.ts';

export type UsageMetricId = 'points' | 'images' | 'videos' | 'tasks';

interface UsageMetric {
  id: UsageMetricId;
  label: string;
  shortLabel: string;
  read: (counts: UsageStats) => number;
}

export const usageMetricOptions: readonly UsageMetric[] = [
  { id: 'points', label: '消耗积分', shortLabel: '积分', read: ({ usedPoints }) => usedPoints },
  { id: 'images', label: '图片张数', shortLabel: '张', read: ({ imageCount }) => imageCount },
  { id: 'videos', label: '视频条数', shortLabel: '条', read: ({ videoCount }) => videoCount },
  { id: 'tasks', label: '任务次数', shortLabel: '次', read: ({ taskCount }) => taskCount },
];

/**
 * The assertion holds as long as each UsageMetricId has an entry in the options; a new id needs
 * one too.
 */
export const findUsageMetric = (metricId: UsageMetricId): UsageMetric =>
  usageMetricOptions.find(({ id }) => id === metricId)!;

/**
 * Keyed by `mediaType`, like the colours below and the count texts of the donut: a new type needs
 * an entry in all three.
 */
export const usageMediaLabels = { image: '图片生成', video: '视频生成', other: '其他消费' };
export const usageMediaColors = { image: '#bd7741', video: '#8f755c', other: '#d8c7b5' };

export const formatCount = (value: number): string => value.toLocaleString('zh-CN');
/**
 * Keeps the first three parts between hyphens and joins them with slashes.
 */
export const formatDashedDate = (date: string): string => date.split('-').slice(0, 3).join('/');
