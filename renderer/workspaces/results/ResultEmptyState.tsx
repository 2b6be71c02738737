/*
 * Fills the result area while it has nothing to show, with a hint worded for images or videos.
 */
import { appAvatarImageUrl } from '../../assets/pictures.ts';
import { Tag } from '../../ui/Tag.tsx';
import styles from './ResultEmptyState.module.css';

/**
 * Shared with `ImageResultSummary`. The texts also serve as React keys, so they must differ from
 * each other.
 */
export const imageFeatures = ['高清画质', '真实自然', '商用无忧'];

export function ResultEmptyState({ mediaType }: { mediaType: 'image' | 'video' }) {
  return (
    <div className={styles.empty}>
      <img src={appAvatarImageUrl} alt="" />
      <div>
        <strong>等待生成结果</strong>
        <p className="muted">
          {mediaType === 'video'
            ? '生成完成后将在这里展示，可一键导出视频素材'
            : '点击右上角生成按钮，AI 将为您创作专业商拍图'}
        </p>
        <div className={styles.features}>
          {imageFeatures.map((feature) => (
            <Tag key={feature}>{feature}</Tag>
          ))}
        </div>
      </div>
    </div>
  );
}
