/*
 * Keeps a comparison of one or more entries as its central state and shows either the active entry
 * or the whole grid from it. Zooming, selecting, adding, removing and moving all produce a new
 * comparison from the latest one, through the helpers of the comparison module. Exporting,
 * importing and gallery deletion run through one wrapper that holds the busy flag and puts
 * failures into the footer. Browsing goes the other way: the arrows ask the owner for another
 * image, and the changed props then start a fresh comparison.
 */
import { Brush, Columns2, Download, Maximize, Minus, Plus, Trash2 } from 'lucide-react';
import { useState } from 'react';
import type { ImageExportFormat } from '../../../shared/records/generation.ts';
import type { AppConfirmationRequest } from '../../works/dialogRequests.ts';
import { errorMessage } from '../../utils/errorMessage.ts';
import { uiTexts } from '../../ui/uiTexts.ts';
import { Button } from '../../ui/Button.tsx';
import { IconButton } from '../../ui/IconButton.tsx';
import { previewImageKey } from '../createPreviewRecords.ts';
import type { ComparisonLibraryImage, ImagePreviewRecord } from '../../works/previewRecords.ts';
import { useWholeJob } from '../../works/useWholeJob.ts';
import {
  addEntries,
  type Comparison,
  fileEntries,
  libraryEntries,
  moveEntry,
  openComparison,
  type PreviewEntry,
  removeEntry,
  showsSamePicture,
} from './comparison.ts';
import { ComparisonGrid } from './ComparisonGrid.tsx';
import { ComparisonLayoutMenu } from './ComparisonLayoutMenu.tsx';
import { ComparisonLibraryPicker } from './ComparisonLibraryPicker.tsx';
import { exportPreviewImage } from './exportPreviewImage.ts';
import styles from './ImagePreviewDialog.module.css';
import { formatPreviewTime, PreviewFacts, readModelName } from './PreviewFacts.tsx';
import { PreviewFrame } from './PreviewFrame.tsx';
import { defaultPreviewViewport, type PreviewViewState, zoomPreview } from './previewViewport.ts';
import { ZoomablePicture } from './ZoomablePicture.tsx';

interface ImagePreviewDialogProps {
  image: ImagePreviewRecord;
  /** To compare with from the start. */
  comparisonImages?: readonly ImagePreviewRecord[];
  /** What the arrows browse through. */
  navigationImages?: readonly ImagePreviewRecord[];
  /**
   * The dialog does not change the picture itself; it expects the owner to pass the record back as
   * the image.
   */
  onNavigate?: (record: ImagePreviewRecord) => void;
  libraryImages: readonly ComparisonLibraryImage[];
  exportFormat: ImageExportFormat;
  /** Empty while it is not known. */
  defaultExportDir: string;
  /**
   * Asked at export, and only while defaultExportDir is empty.
   */
  resolveDefaultExportDir: () => Promise<string>;
  onClose: () => void;
  onSaved: (path: string) => void;
  /** Takes a picture out of the gallery and answers whether it is gone. Without it nothing can be deleted here. */
  onDelete?: (record: ImagePreviewRecord) => Promise<boolean>;
  /**
   * Called for a picture outside the gallery that has a job and a file. Unlike after onDelete, the
   * entries shown here are left as they are.
   */
  onRequestHistoryDelete?: (record: ImagePreviewRecord) => void;
  onRequestConfirmation: (request: AppConfirmationRequest) => void;
  /** Opens the retouch editor; absent while there is none. */
  onRepair?: (record: ImagePreviewRecord) => void;
}

const noImages: readonly ImagePreviewRecord[] = [];
/**
 * Compares the records one by one, so an owner may pass a new array with the same records on each
 * render without resetting the comparison.
 */
const holdsSame = (a: readonly unknown[], b: readonly unknown[]): boolean =>
  a.length === b.length && a.every((item, index) => item === b[index]);

/** Shows a picture at its full size, alone or beside others, and what can be done with it. */
export function ImagePreviewDialog({
  image,
  comparisonImages = noImages,
  navigationImages = noImages,
  onNavigate,
  libraryImages,
  exportFormat,
  defaultExportDir,
  resolveDefaultExportDir,
  onClose,
  onSaved,
  onDelete,
  onRequestHistoryDelete,
  onRequestConfirmation,
  onRepair,
}: ImagePreviewDialogProps) {
  // The records the present comparison was built from, kept to notice when the owner passes
  // others.
  const [opened, setOpened] = useState([image, ...comparisonImages]);
  const [comparison, setComparison] = useState(() => openComparison(image, comparisonImages));
  const [isPickerOpen, setIsPickerOpen] = useState(false);
  const [isBusy, setIsBusy] = useState(false);
  const [message, setMessage] = useState('');
  // Setting state while rendering makes React render again at once, before the old comparison is
  // shown with the new image. The opened records must be updated along with the rest, or this
  // condition would stay true and the rendering would loop. Zoom, layout and added pictures start
  // over with the new comparison.
  if (!holdsSame(opened, [image, ...comparisonImages])) {
    setOpened([image, ...comparisonImages]);
    setComparison(openComparison(image, comparisonImages));
    setIsPickerOpen(false);
    setMessage('');
  }

  const { entries, activeId, isComparing, views, fitScales } = comparison;
  // Falls back to the first entry if the active id is no longer there, and so relies on the
  // comparison holding at least one.
  const active = entries.find(({ id }) => id === activeId) ?? entries[0]!;
  // Merges into the latest comparison. The layout menu uses it directly, so a change without
  // customColumns keeps the number that was set before.
  const change = (part: Partial<Comparison>): void => setComparison((known) => ({ ...known, ...part }));
  // Also makes the entry the active one, so zooming a picture in the grid turns the tools and the
  // facts to it. An entry without a stored view starts from the default.
  const changeView = (id: string, update: (view: PreviewViewState) => PreviewViewState): void =>
    setComparison((known) => {
      const view = update(known.views[id] ?? defaultPreviewViewport);
      return { ...known, activeId: id, views: { ...known.views, [id]: view } };
    });
  const zoomBy = (step: number): void => changeView(active.id, (view) => zoomPreview(view, view.zoom + step));
  const select = (id: string): void => {
    change({ activeId: id });
    setMessage('');
  };

  /** Says below the picture why something failed, and answers with it. */
  const work = (action: () => Promise<void>, fallback: string): Promise<Error | null> => {
    setIsBusy(true);
    setMessage('');
    return action()
      .then(
        () => null,
        (error: unknown) => {
          const text = errorMessage(error, fallback);
          setMessage(text);
          return new Error(text);
        },
      )
      .finally(() => setIsBusy(false));
  };

  const exportActive = () =>
    work(async () => {
      const folder = defaultExportDir || (await resolveDefaultExportDir());
      const path = await exportPreviewImage(active, exportFormat, folder);
      onSaved(path);
      // The wrapper cleared the footer before the action began, so the saved path set here stays
      // visible after it.
      setMessage(path);
    }, uiTexts.generationFailed);

  // Shared by both ways of adding; the picker closes only once there is something to add.
  const compareWith = (added: PreviewEntry[], text: string): void => {
    setComparison((known) => addEntries(known, added));
    setIsPickerOpen(false);
    setMessage(text);
  };
  // Asks whether the picture is the same, not the id, since an entry and a library record can
  // stand for one picture under different ids.
  const isCompared = (record: ImagePreviewRecord): boolean => entries.some((entry) => showsSamePicture(entry, record));
  const addLibraryImages = (chosen: ComparisonLibraryImage[]): void => {
    // Only new pictures are added and counted: of 5 chosen with 2 already compared, 3 go in and
    // the message says 3. If none is left, the picker stays open and the footer says so.
    const added = chosen.filter((record) => !isCompared(record));
    if (added.length === 0) return setMessage('请选择尚未加入对比的图片');
    compareWith(libraryEntries(added), `已从软件图库添加 ${added.length} 张对比图`);
  };
  const addFiles = () =>
    work(async () => {
      const images = await window.lensmora.selectImages();
      // An empty answer is treated as a cancelled choice and not as a failure; the picker stays
      // open behind the message.
      if (images.length === 0) return setMessage(uiTexts.imageCanceled);
      compareWith(fileEntries(images, entries.length), `已添加 ${images.length} 张对比图`);
    }, uiTexts.importFailed);

  // A subtitle such as '1024 x 768' is shown as the resolution '1024 × 768' and the model is then
  // not read from it. Any other subtitle is handed to readModelName, unless the entry has a model
  // label.
  const { galleryItemId, jobId, resultId, filePath, subtitle, promptJob } = active;
  // Supplies the prompt when the entry has none of its own: the result whose image path equals the
  // file path is looked up in it. Until it arrives for an entry with a job, the facts show the
  // prompt as still coming.
  const wholeJob = useWholeJob(promptJob);
  // Imported pictures have their size or the gallery where others name their model.
  const importedSize = subtitle && /^\d+ x \d+$/.test(subtitle) ? subtitle.replace('x', '×') : undefined;
  const deleteActive = (): void => {
    // The gallery comes first: an entry that is in the gallery and also has a job is only taken
    // out of the gallery, without touching the history.
    if (galleryItemId && onDelete) {
      onRequestConfirmation({
        title: '将该图片移出个人图库？',
        message: active.title,
        detailLines: ['只会移除图库收藏记录，不会删除历史作品或电脑中的原始文件。'],
        confirmLabel: '移出图库',
        tone: 'danger',
        // Works on the entry that was active when the question was asked, even if another has been
        // selected since.
        onConfirm: async () => {
          const failure = await work(async () => {
            // An answer of false is turned into an error, so a refusal and a rejected promise take
            // the same way to the footer and to the open question.
            if (!(await onDelete(active))) throw new Error('未能移出个人图库，请稍后重试。');
            // Comes after the owner has confirmed the deletion, so a failed one leaves the entry
            // in place.
            setComparison((known) => removeEntry(known, active.id));
          }, '图片删除失败，请稍后重试。');
          if (failure) throw failure; // the question stays open with it
        },
      });
    } else if (jobId && filePath) {
      onRequestHistoryDelete?.(active);
    }
  };
  // The later assignment wins, so an entry with a gallery id gets the gallery wording even if it
  // has a job too, in line with the order in deleteActive.
  let deleteTitle = '该图片没有可删除的历史记录';
  if (jobId && resultId) deleteTitle = '永久删除该图片';
  if (galleryItemId) deleteTitle = '移出个人图库';

  const renderPicture = (entry: PreviewEntry) => (
    <ZoomablePicture
      key={entry.id}
      entry={entry}
      viewState={views[entry.id] ?? defaultPreviewViewport}
      fitPadding={isComparing ? 8 : 20}
      onFitScaleChange={(id, scale) => {
        // A measurement that is practically the same is dropped, since storing it would render
        // again and could bring on the next report. From 0.5 to 0.50005 nothing is stored; a first
        // measurement is compared with 0.
        if (Math.abs((fitScales[id] ?? 0) - scale) < 0.0001) return;
        setComparison((known) => ({ ...known, fitScales: { ...known.fitScales, [id]: scale } }));
      }}
      onViewChange={changeView}
      onSelect={select}
    />
  );

  // Stays undefined until the picture has been measured, and the tools say so instead of a
  // percentage. The number shown is relative to the original size: a fit scale of 0.4 at zoom 1.5
  // gives 60%.
  const fitScale = fitScales[active.id];
  const zoom = (views[active.id] ?? defaultPreviewViewport).zoom;
  const key = previewImageKey(image);
  // Compares keys and not objects, so the image is found even if the list holds another record of
  // it. It is -1 when the list does not contain the image.
  const index = navigationImages.findIndex((record) => previewImageKey(record) === key);
  return (
    <PreviewFrame
      title={uiTexts.previewImage}
      yieldsKeysToControls
      navigation={
        navigationImages.length > 1 && !isComparing
          ? {
              label: '个人作品图片切换',
              unit: '张图片',
              index,
              count: navigationImages.length,
              onMove: (target) => {
                // A target outside the list gives undefined, and the picture then stays as it is.
                const record = navigationImages[target];
                setMessage('');
                if (record) onNavigate?.(record);
              },
            }
          : null
      }
      tools={
        <>
          <div className={styles.zoom}>
            <IconButton icon={Minus} label={uiTexts.zoomOut} onClick={() => zoomBy(-0.2)} />
            <span>{fitScale === undefined ? '适应中' : `${Math.round(fitScale * zoom * 100)}%`}</span>
            <IconButton icon={Plus} label={uiTexts.zoomIn} onClick={() => zoomBy(0.2)} />
            <IconButton
              icon={Maximize}
              label={uiTexts.resetView}
              onClick={() => changeView(active.id, () => defaultPreviewViewport)}
            />
          </div>
          {isComparing && (
            <ComparisonLayoutMenu
              layout={comparison.layout}
              customColumns={comparison.customColumns}
              onChange={change}
            />
          )}
          <Button
            variant="plain"
            icon={Columns2}
            disabled={isBusy}
            onClick={() => {
              setMessage('');
              setIsPickerOpen(true);
            }}
          >
            对比
          </Button>
          {onRepair && (
            <Button
              variant="plain"
              icon={Brush}
              title="修图"
              disabled={isBusy || !filePath}
              onClick={() => onRepair(active)}
            >
              修图
            </Button>
          )}
          {onDelete && (
            <Button
              variant="plain-danger"
              icon={Trash2}
              title={deleteTitle}
              disabled={isBusy || !(galleryItemId || (jobId && resultId))}
              onClick={deleteActive}
            >
              删除
            </Button>
          )}
          <Button
            variant="primary"
            icon={Download}
            disabled={isBusy}
            className={styles.export}
            onClick={() => void exportActive()}
          >
            {uiTexts.export}
          </Button>
        </>
      }
      facts={
        <PreviewFacts
          key={active.id}
          label="图片生成信息"
          fileName={active.fileName || active.title}
          facts={{
            模型: active.modelLabel || (importedSize ? undefined : readModelName(subtitle)),
            分辨率: active.dimensionsLabel || importedSize,
            生成时间: formatPreviewTime(active.createdAt),
            参数: active.parametersLabel,
          }}
          promptTitle="本张生成提示词"
          copyTitle="复制本张生成提示词"
          promptUsed={
            active.promptUsed ?? wholeJob?.results.find(({ imagePath }) => imagePath === filePath)?.promptUsed
          }
          isPromptComing={promptJob !== undefined && !wholeJob}
          warnings={active.warnings}
          onCopyFailed={setMessage}
        />
      }
      footer={message || uiTexts.previewInteractionHint}
      onClose={onClose}
    >
      {isComparing ? (
        <ComparisonGrid
          comparison={comparison}
          onSelect={select}
          onRemove={(id) => {
            // Changes the comparison only; the picture remains in the gallery, in the history and
            // on the disk.
            setComparison((known) => removeEntry(known, id));
            setMessage('已删除对比图');
          }}
          onMove={(id, targetId) => {
            setComparison((known) => moveEntry(known, id, targetId));
            setMessage('已调整对比顺序');
          }}
          renderPicture={renderPicture}
        />
      ) : (
        renderPicture(active)
      )}
      {isPickerOpen && (
        <ComparisonLibraryPicker
          images={libraryImages}
          isCompared={isCompared}
          isBusy={isBusy}
          onAdd={addLibraryImages}
          onChooseFiles={() => void addFiles()}
          onClose={() => setIsPickerOpen(false)}
        />
      )}
    </PreviewFrame>
  );
}
