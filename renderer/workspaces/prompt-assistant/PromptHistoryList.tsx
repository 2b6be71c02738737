/*
 * Shows the newest few history records as cards and keeps no state of its own. The parent names
 * the expanded and the copied record by id; the list cuts the records down, turns both ids into
 * one flag per card and hands the action callbacks on unchanged. Clicks travel back up through
 * those callbacks, so a card changes only when the parent passes new props.
 */
import { Check, ChevronDown, ChevronUp, Copy, Trash2 } from 'lucide-react';
import { Button } from '../../ui/Button.tsx';
import { IconButton } from '../../ui/IconButton.tsx';
import { Picture } from '../../ui/Picture.tsx';
import { Tag } from '../../ui/Tag.tsx';
import styles from './PromptHistoryList.module.css';
import { formatPromptHistoryTime, toPromptImageUrl } from './promptDisplay.ts';
import { describePromptHistoryRequirements, type PromptHistoryRecord } from './promptHistory.ts';

/**
 * Limits the display, not the storage: older records stay stored and move up once a newer one is
 * deleted.
 */
const shownCount = 3;

/**
 * In both arrays, index 0 stands for the product picture and index 1 for the reference. The tags
 * follow "有" or "无"; the images name the thumbnails and their preview. The two image names of a
 * mode have to differ, because they also serve as React keys.
 */
const texts = {
  image: { untitled: '通用商品商拍提示词', tags: ['商品图', '参考图'], images: ['商品图', '参考图'] },
  video: { untitled: '通用商品视频提示词', tags: ['商品图', '参考图'], images: ['商品图', '参考图'] },
  text: { untitled: '通用问答', tags: ['问题图', '补充图'], images: ['问题图片', '补充图片'] },
} as const;

interface RecordActions {
  onToggle: (id: string) => void;
  onCopy: (record: PromptHistoryRecord) => void;
  onUse: (record: PromptHistoryRecord) => void;
  onDelete: (id: string) => void;
  onPreview: (path: string, label: string) => void;
}

interface PromptHistoryListProps extends RecordActions {
  /** Of the present mode, newest first. */
  records: readonly PromptHistoryRecord[];
  /**
   * One id for the whole list, so with unique ids no two cards are open together; null opens none.
   */
  expandedId: string | null;
  copiedId: string | null;
}

export function PromptHistoryList({ records, expandedId, copiedId, ...actions }: PromptHistoryListProps) {
  // Takes from the front, so it relies on the order promised for the records. With 5 records the
  // first 3 appear and the header says 3; with 2 it says 2.
  const shown = records.slice(0, shownCount);
  return (
    <section className={styles.history}>
      <header>
        <h3>生成记录</h3>
        <span>最近 {shown.length} 条</span>
      </header>
      {shown.length === 0 && <p className={styles.empty}>暂无生成记录</p>}
      {shown.map((record) => (
        <HistoryRecord
          key={record.id}
          record={record}
          isExpanded={record.id === expandedId}
          isCopied={record.id === copiedId}
          {...actions}
        />
      ))}
    </section>
  );
}

interface HistoryRecordProps extends RecordActions {
  record: PromptHistoryRecord;
  isExpanded: boolean;
  isCopied: boolean;
}

function HistoryRecord({ record, isExpanded, isCopied, ...actions }: HistoryRecordProps) {
  // Old entries carry no media type and get the wording for images.
  const { untitled, tags, images } = texts[record.mediaType ?? 'image'];
  // A path may be missing, and then the footer leaves that thumbnail out. The tags go by the
  // separate picture flags instead, so a card can report a picture without showing one.
  const thumbnails = [
    { path: record.productImagePath, label: images[0] },
    { path: record.referenceImagePath, label: images[1] },
  ];
  // Shared by the summary button and the arrow in the footer.
  const toggle = (): void => actions.onToggle(record.id);
  return (
    <article className={styles.record}>
      <button type="button" className={styles.summary} aria-expanded={isExpanded} onClick={toggle}>
        <strong className="one-line">{record.productName || untitled}</strong>
        <Tag>{`${record.hasProductImage ? '有' : '无'}${tags[0]}`}</Tag>
        <Tag>{`${record.hasReferenceImage ? '有' : '无'}${tags[1]}`}</Tag>
      </button>
      <p>
        {formatPromptHistoryTime(record.createdAt)} · {record.modelDisplayName || '历史模型'} · 消耗 {record.costPoints}{' '}
        积分
      </p>
      <p>生成目标：{record.generationTarget || '历史记录未保存'}</p>
      <p className={isExpanded ? undefined : 'one-line'}>补充要求：{describePromptHistoryRequirements(record)}</p>
      {isExpanded && <p className={styles.prompt}>{record.prompt}</p>}
      <footer>
        {thumbnails.map(
          ({ path, label }) =>
            path && (
              <button
                key={label}
                type="button"
                title="放大查看图片"
                className={styles.thumbnail}
                onClick={() => actions.onPreview(path, label)}
              >
                <Picture src={toPromptImageUrl(path)} alt={label} fit="cover" />
              </button>
            ),
        )}
        <span className={styles.space} />
        <IconButton icon={isExpanded ? ChevronUp : ChevronDown} label="查看完整提示词" size="small" onClick={toggle} />
        <IconButton icon={isCopied ? Check : Copy} label="复制" size="small" onClick={() => actions.onCopy(record)} />
        <IconButton icon={Trash2} label="删除记录" size="small" onClick={() => actions.onDelete(record.id)} />
        <Button size="small" onClick={() => actions.onUse(record)}>
          使用
        </Button>
      </footer>
    </article>
  );
}
