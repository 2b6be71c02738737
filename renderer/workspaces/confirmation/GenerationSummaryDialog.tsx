/*
 * Lays out the confirmation that image and video orders share: metrics, parameters, description
 * and file locations, inside a Dialog whose decision button carries the confirm label. The callers
 * pass finished texts, so no price or count of an order is computed here. The only state belongs
 * to Description, which measures its rendered text to find out whether it needs a button to expand
 * it.
 */
import type { LucideIcon } from 'lucide-react';
import { type CSSProperties, useState } from 'react';
import type { ImportedImage } from '../../../shared/records/images.ts';
import { Button } from '../../ui/Button.tsx';
import { classNames } from '../../ui/classNames.ts';
import { Dialog } from '../../ui/Dialog.tsx';
import { PathText } from '../../ui/PathText.tsx';
import styles from './GenerationSummaryDialog.module.css';

interface ConfirmParameterProps {
  label: string;
  value: string;
}

interface ConfirmMetricProps extends ConfirmParameterProps {
  accent?: boolean;
  warning?: boolean;
}

interface GenerationSummaryDialogProps {
  icon: LucideIcon;
  eyebrow: string;
  title: string;
  subtitle: string;
  /**
   * The label is the React key of each entry, here and in `parameters`, so it has to be unique
   * within its list.
   */
  metrics: ConfirmMetricProps[];
  parameters: ConfirmParameterProps[];
  descriptionTitle: string;
  /** What the pictures or the video shall show. */
  description: string;
  sourceImages: readonly ImportedImage[];
  /** Stands in place of the source images when there are none. */
  noSourceText: string;
  defaultExportDir: string;
  note: string;
  confirmLabel: string;
  onChooseExportFolder: () => void;
  /**
   * Handed to the Dialog as its onClose.
   */
  onCancel: () => void;
  onConfirm: () => void;
}

/** What a generation will make, cost and touch, before it starts. Only its buttons decide: Escape does nothing. */
export function GenerationSummaryDialog({
  icon,
  metrics,
  parameters,
  descriptionTitle,
  description,
  sourceImages,
  noSourceText,
  defaultExportDir,
  confirmLabel,
  onChooseExportFolder,
  onCancel,
  onConfirm,
  ...texts
}: GenerationSummaryDialogProps) {
  // The original path is preferred, and sourceImagePath stands in where there is none.
  const sourcePaths = sourceImages.map(({ originalPath, sourceImagePath }) => originalPath || sourceImagePath);
  // Only the first path is written out. With three pictures the line adds 等 3 张, and the tooltip
  // lists all three paths, one to a line. Without pictures this is undefined and noSourceText
  // shows.
  const [firstPath] = sourcePaths;
  return (
    <Dialog
      width="confirmation"
      {...texts}
      eyebrowIcon={icon}
      ignoresEscape
      onClose={onCancel}
      decision={{ label: confirmLabel, onTake: onConfirm }}
    >
      <dl className={styles.metrics} aria-label="生成摘要">
        {metrics.map((metric) => (
          <ConfirmMetric key={metric.label} {...metric} />
        ))}
      </dl>
      <dl className={styles.parameters} aria-label="生成参数">
        {parameters.map((parameter) => (
          <ConfirmParameter key={parameter.label} {...parameter} />
        ))}
      </dl>
      <Description title={descriptionTitle} text={description} />
      <section className={styles.section}>
        <div className={styles.heading}>
          <h3>文件设置</h3>
          <Button size="small" onClick={onChooseExportFolder}>
            更改
          </Button>
        </div>
        <p className={styles.path}>
          源图位置：
          {firstPath ? <PathText path={firstPath} title={sourcePaths.join('\n')} /> : noSourceText}
          {sourcePaths.length > 1 && <span>{` 等 ${sourcePaths.length} 张`}</span>}
        </p>
        <p className={styles.path}>
          导出位置：
          {defaultExportDir ? <PathText path={defaultExportDir} /> : '使用系统默认导出文件夹'}
        </p>
      </section>
    </Dialog>
  );
}

/**
 * The two flags are independent: a metric can carry the accent and the warning at once.
 */
export function ConfirmMetric({ label, value, accent, warning }: ConfirmMetricProps) {
  return (
    <div>
      <dt className="quiet">{label}</dt>
      <dd className={classNames(accent && styles.accent, warning && 'danger')}>{value}</dd>
    </div>
  );
}

/**
 * The value is kept to one line, so the tooltip repeats it in full for values that don't fit.
 */
export function ConfirmParameter({ label, value }: ConfirmParameterProps) {
  return (
    <div>
      <dt className="quiet">{label}</dt>
      <dd title={value} className="one-line">
        {value}
      </dd>
    </div>
  );
}

/**
 * Used by the measurement and, through `--lines`, by the stylesheet, so that both work with the
 * same limit.
 */
const collapsedLines = 6;

/** Long descriptions begin with their first lines. */
function Description({ title, text }: { title: string; text: string }) {
  // False on the first render, as the height is known only once the paragraph is in the document.
  // The ref callback then sets it.
  const [isLong, setIsLong] = useState(false);
  const [isExpanded, setIsExpanded] = useState(false);
  // A new function on each render, so React calls it again after each one, with null for the old
  // ref and then with the element. This comes to rest because setting an unchanged value causes no
  // further update.
  const measure = (paragraph: HTMLParagraphElement | null): void => {
    if (!paragraph) return;
    // The computed line height can be the word `normal`, which parses to NaN; 18 pixels are
    // assumed then.
    const lineHeight = Number.parseFloat(getComputedStyle(paragraph).lineHeight) || 18;
    // scrollHeight includes text that is clipped, so a collapsed paragraph still measures as long.
    // The extra pixel absorbs rounding: with lines of 20 pixels the limit is 121, so six lines
    // (120) fit and seven (140) don't.
    setIsLong(paragraph.scrollHeight > collapsedLines * lineHeight + 1);
  };
  return (
    <section className={styles.section}>
      <div className={styles.heading}>
        <h3>{title}</h3>
        {isLong && (
          <Button size="small" variant="plain" aria-expanded={isExpanded} onClick={() => setIsExpanded(!isExpanded)}>
            {isExpanded ? '收起描述' : '展开描述'}
          </Button>
        )}
      </div>
      <p
        key={text} // measured again with each text
        ref={measure}
        title={text}
        className={classNames(styles.description, isLong && !isExpanded && styles.collapsed)}
        style={{ '--lines': collapsedLines } as CSSProperties}
      >
        {text}
      </p>
    </section>
  );
}
