/*
 * Turns the facts about a deletion target into the words of its dialog. A common set of texts
 * comes first; over it go the words for permanent deletion or, failing that, those of
 * describeTrashing, so both ways yield the same fields.
 */
import type { DeleteResultTarget } from './dialogRequests.ts';

/** The words of the deletion dialog: they differ for pictures, videos, whole jobs and selections. */
export function describeDeletion({ mediaType, wholeJob, permanentOnly, batchCount }: DeleteResultTarget) {
  const isVideo = mediaType === 'video';
  const media = isVideo ? '视频' : '图片';
  // Measure word and noun together, to follow 这: 这个任务, 这个视频 or 这张图片.
  const one = wholeJob ? '个任务' : isVideo ? '个视频' : '张图片';
  const subject = wholeJob ? '任务' : batchCount ? `${batchCount} 张图片` : media;
  const texts = {
    heading: batchCount ? `删除选中的 ${batchCount} 张图片？` : `删除这${one}？`,
    currentHint: `${media}不再显示在本次生成结果中。`,
    note: isVideo ? '此操作会修改历史作品记录，之后可能无法在历史中找回。' : '永久删除前可在回收站恢复。',
    purgeLabel: batchCount
      ? `同时从回收站永久删除这 ${batchCount} 张图片`
      : `同时从回收站永久删除该${wholeJob ? '任务' : '图片'}`,
  };
  if (permanentOnly) {
    return {
      ...texts,
      heading: `永久删除这${one}？`,
      historyName: `从回收站永久删除该${wholeJob ? '任务' : media}`,
      historyHint: `将永久清理该${subject}及其关联数据，删除后无法恢复。`,
    };
  }
  return { ...texts, ...describeTrashing(isVideo, wholeJob, batchCount) };
}

/**
 * The order decides: a whole job of videos gets the words for jobs, and batchCount matters only
 * for images.
 */
function describeTrashing(isVideo: boolean, wholeJob?: boolean, batchCount?: number) {
  if (wholeJob) return { historyName: '移入回收站', historyHint: '整个任务会进入回收站，默认仍可恢复。' };
  if (isVideo) return { historyName: '同时从历史作品中删除', historyHint: '视频会从关联的历史作品记录中移除。' };
  if (batchCount) {
    return {
      historyName: `将 ${batchCount} 张图片移入回收站`,
      historyHint: '仅移动当前选中的图片；其他图片不受影响。',
    };
  }
  return { historyName: '移入图片回收站', historyHint: '仅移动这一张图片；同一任务中的其他图片不受影响。' };
}
