/*
 * Draws the table of works with its filters, the tools for handling several pictures at once, and
 * the detail panel. Filter, page, selection and the busy flag live in the view state passed in;
 * just the open state of the delete dialog is kept here. Controls change that state or call back
 * to the page, and the new props redraw table and panel. Rows and panel both get their actions
 * from createWorkActions, so a given work offers the same in either place. Batch calls are
 * bracketed by the busy flag, which disables the selection buttons in the header meanwhile.
 */
import { CheckSquare, Download, RefreshCw, Search, Trash2, X } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import type { DeleteResultChoice } from '../../works/dialogRequests.ts';
import { DeleteResultDialog } from '../../works/DeleteResultDialog.tsx';
import { uiTexts } from '../../ui/uiTexts.ts';
import { Button } from '../../ui/Button.tsx';
import { CheckBox } from '../../ui/CheckBox.tsx';
import { DateField } from '../../ui/DateField.tsx';
import { Field } from '../../ui/Field.tsx';
import { Select } from '../../ui/Select.tsx';
import { createWorkActions } from './createWorkActions.ts';
import { PageSwitch } from './PageSwitch.tsx';
import type { PersonalCenterPageProps } from './PersonalCenterPageProps.ts';
import { listWorkModels, type PersonalWork } from './personalWorks.ts';
import { PersonalWorkRow } from './PersonalWorkRow.tsx';
import { toJobImage, type WorksViewState } from './useWorksView.ts';
import { WorkDetail } from './WorkDetail.tsx';
import styles from './WorksView.module.css';

interface WorksViewProps extends PersonalCenterPageProps {
  /** At the left of the tools. */
  tabs: ReactNode;
  /**
   * Owned by the caller, so filter and selection can outlive this component.
   */
  view: WorksViewState;
}

/** Every work of the history as a table, with one in detail beside it. */
export function WorksView(props: WorksViewProps) {
  const { isReadingJobs, view } = props;
  // filtered spans the pages and gives the record count, while view.shown holds the rows drawn
  // now. chosenIds answers whether a row is ticked; chosen is the list handed to the batch calls.
  // choosable holds ids and tells which rows can be chosen.
  const { filter, filtered, detail, isSelecting, chosenIds, chosen, choosable, isPageChosen, isBusy, setBusy } = view;
  // Set by the batch delete button. The dialog also needs at least one chosen picture, so it
  // disappears if the selection empties while this is still true.
  const [isDeleting, setDeleting] = useState(false);

  const open = ({ id, mediaType, job, result }: PersonalWork): void => {
    // Nothing was made, so there is no media to open and the detail panel is shown instead.
    // Checking this first also gives the image branch a defined result.
    if (!result) view.showDetail(id);
    else if (mediaType === 'video') props.onSelectVideo(job);
    else props.onSelectImage(job, result, filtered.flatMap(toJobImage));
  };
  const exportChosen = async (): Promise<void> => {
    setBusy(true);
    // A rejected export is swallowed so that the next line still runs; otherwise the busy flag
    // would keep the tools disabled. The selection is kept after success and failure alike, so the
    // same pictures can be exported again or deleted next.
    await props.onBatchExportImages(chosen).catch(() => undefined);
    setBusy(false);
  };
  // Runs when the dialog is confirmed, and passes the choice made there on unchanged. The dialog
  // closes whether or not the deletion succeeded.
  const deleteChosen = async ({ purgeFromRecycleBin }: DeleteResultChoice): Promise<void> => {
    setBusy(true);
    // A rejection is turned into one failure, so it takes the same path as a partly failed batch.
    // The exact number doesn't matter below, just whether it is zero.
    const { failed } = await props.onBatchDeleteImages(chosen, purgeFromRecycleBin).catch(() => ({ failed: 1 }));
    setDeleting(false);
    setBusy(false);
    // If one of five pictures fails, selection mode stays open for another try; it ends when
    // nothing failed.
    if (failed === 0) view.leaveSelection();
  };

  // The button for the page and the checkbox in the table head share togglePage and isPageChosen,
  // so they stay in step. While jobs are being read, an empty table says so and the record count
  // is left blank, which keeps an early zero from looking like a result. Actions are built anew on
  // each render and so call the current props.
  return (
    <>
      <header className={styles.head}>
        {props.tabs}
        {isSelecting ? (
          <div role="group" aria-label="批量管理操作" className={styles.tools}>
            <span>已选择 {chosen.length} 张</span>
            <Button size="small" variant="plain" disabled={choosable.length === 0 || isBusy} onClick={view.togglePage}>
              {isPageChosen ? '取消全选' : '全选当前页'}
            </Button>
            <Button size="small" variant="plain" disabled={chosen.length === 0 || isBusy} onClick={view.chooseNone}>
              取消选择
            </Button>
            <Button
              icon={Download}
              isBusy={isBusy}
              disabled={chosen.length === 0 || isBusy}
              onClick={() => void exportChosen()}
            >
              批量导出 ZIP
            </Button>
            <Button
              variant="plain-danger"
              icon={Trash2}
              disabled={chosen.length === 0 || isBusy}
              onClick={() => setDeleting(true)}
            >
              批量删除
            </Button>
            <Button icon={X} disabled={isBusy} onClick={view.leaveSelection}>
              退出选择
            </Button>
          </div>
        ) : (
          <Button icon={CheckSquare} onClick={view.startSelection}>
            选择
          </Button>
        )}
      </header>
      <div className={styles.filters}>
        <Select
          label="作品类型"
          value={filter.mediaType}
          options={[
            { value: 'all', label: '全部类型' },
            { value: 'image', label: uiTexts.imagePage },
            { value: 'video', label: uiTexts.videoPage },
          ]}
          onChange={(mediaType) => view.changeFilter({ mediaType })}
        />
        <Select
          label={uiTexts.usedModel}
          value={filter.modelId}
          options={[{ value: 'all', label: '全部模型' }, ...listWorkModels(view.works)]}
          onChange={(modelId) => view.changeFilter({ modelId })}
        />
        <Field
          icon={Search}
          aria-label="搜索作品名称或 ID"
          placeholder="搜索作品名称或 ID"
          className={styles.search}
          value={filter.search}
          onChange={(event) => view.changeFilter({ search: event.currentTarget.value })}
        />
        <DateField aria-label="创建日期" value={filter.date} onChange={(date) => view.changeFilter({ date })} />
        <Button icon={RefreshCw} title={uiTexts.refresh} onClick={props.onRefresh}>
          {uiTexts.refresh}
        </Button>
      </div>
      <div className={styles.content}>
        <div className={styles.scroll}>
          <table className={styles.table}>
            <thead>
              <tr>
                {isSelecting && (
                  <th scope="col" className={styles.check}>
                    <CheckBox
                      aria-label="全选当前页图片"
                      checked={isPageChosen}
                      disabled={choosable.length === 0}
                      onChange={view.togglePage}
                    />
                  </th>
                )}
                <th scope="col">预览</th>
                <th scope="col">作品名称</th>
                <th scope="col">类型</th>
                <th scope="col">创建时间</th>
                <th scope="col">{uiTexts.usedModel}</th>
                <th scope="col">尺寸</th>
                <th scope="col">状态</th>
                <th scope="col">操作</th>
              </tr>
            </thead>
            <tbody>
              {view.shown.map((work) => (
                <PersonalWorkRow
                  key={work.id}
                  work={work}
                  actions={createWorkActions(work, props)}
                  isInGallery={props.galleryPaths.has(work.path)}
                  isShown={work.id === detail?.id}
                  isSelecting={isSelecting}
                  canBeChosen={choosable.includes(work.id)}
                  isChosen={chosenIds.has(work.id)}
                  onToggle={() => view.toggle(work.id)}
                  onOpen={() => open(work)}
                  onShow={() => view.showDetail(work.id)}
                />
              ))}
            </tbody>
          </table>
          {view.shown.length === 0 && (
            <p className={styles.empty}>{isReadingJobs ? '正在读取作品…' : '没有符合筛选条件的作品'}</p>
          )}
        </div>
        {detail && (
          <WorkDetail
            work={detail}
            actions={createWorkActions(detail, props)}
            onOpen={() => open(detail)}
            onClose={() => view.showDetail(null)}
          />
        )}
      </div>
      <PageSwitch
        total={isReadingJobs ? '' : `共 ${filtered.length} 条记录`}
        size="10 条/页"
        page={view.page}
        pageCount={view.pageCount}
        onChange={view.changePage}
      />
      {isDeleting && chosen.length > 0 && (
        <DeleteResultDialog
          target={{
            mediaType: 'image',
            resultPath: '',
            title: '批量管理',
            detail: '所选图片会先进入回收站，可在永久删除前恢复。',
            historyOnly: true,
            batchCount: chosen.length,
          }}
          onCancel={() => setDeleting(false)}
          onConfirm={deleteChosen}
        />
      )}
    </>
  );
}
