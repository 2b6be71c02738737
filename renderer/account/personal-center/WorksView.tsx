import { CheckSquare, Download, RefreshCw, Search, Trash2, X } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import type { GenerationJob } from '../../../shared/records/generation.ts';
import type { DeleteResultChoice } from '../../works/dialogRequests.ts';
import { DeleteResultDialog } from '../../works/DeleteResultDialog.tsx';
import { uiTexts } from '../../ui/uiTexts.ts';
import { Button } from '../../ui/Button.tsx';
import { CheckBox } from '../../ui/CheckBox.tsx';
import { DateField } from '../../ui/DateField.tsx';
import { Field } from '../../ui/Field.tsx';
import { Select } from '../../ui/Select.tsx';
import type { JobImage } from '../../workspaces/createHistoryActions.ts';
import { createWorkActions } from './createWorkActions.ts';
import { PageSwitch } from './PageSwitch.tsx';
import type { PersonalCenterPageProps } from './PersonalCenterPageProps.ts';
import {
  buildPersonalWorks,
  everyWork,
  filterPersonalWorks,
  listWorkModels,
  type PersonalWork,
  type WorksFilter,
} from './personalWorks.ts';
import { PersonalWorkRow } from './PersonalWorkRow.tsx';
import { WorkDetail } from './WorkDetail.tsx';
import styles from './WorksView.module.css';

const pageSize = 10;

/** Pictures can be chosen for an export or a deletion together; videos and empty jobs can't. */
const toJobImage = ({ mediaType, job, result }: PersonalWork): JobImage[] =>
  mediaType === 'image' && result ? [{ job, result }] : [];

// There can be fifty thousand works: a hook's answer is kept until what it is made from changes.
function useWorks(jobs: readonly GenerationJob[]): PersonalWork[] {
  'use memo';
  return buildPersonalWorks(jobs);
}
function useFilteredWorks(works: readonly PersonalWork[], filter: WorksFilter): PersonalWork[] {
  'use memo';
  return filterPersonalWorks(works, filter);
}

/** Every work of the history as a table, with one in detail beside it. `tabs` stand at the left of its tools. */
export function WorksView(props: PersonalCenterPageProps & { tabs: ReactNode }) {
  const works = useWorks(props.jobs);
  const [filter, setFilter] = useState(everyWork);
  const filtered = useFilteredWorks(works, filter);
  const [wantedPage, setWantedPage] = useState(1);
  const [detailId, setDetailId] = useState<string | null>(null);
  const [isSelecting, setSelecting] = useState(false);
  const [chosenIds, setChosenIds] = useState<ReadonlySet<string>>(new Set());
  const [isBusy, setBusy] = useState(false);
  const [isDeleting, setDeleting] = useState(false);

  const pageCount = Math.max(1, Math.ceil(filtered.length / pageSize));
  const page = Math.min(wantedPage, pageCount);
  const shown = filtered.slice((page - 1) * pageSize, page * pageSize);
  const detail = filtered.find(({ id }) => id === detailId);
  const chosenWorks = works.filter((work) => chosenIds.has(work.id) && toJobImage(work).length > 0);
  const chosen = chosenWorks.flatMap(toJobImage);
  const choosable = shown.filter((work) => toJobImage(work).length > 0).map(({ id }) => id);
  const isPageChosen = choosable.length > 0 && choosable.every((id) => chosenIds.has(id));

  // What has gone does not come back by itself, chosen or in detail, when its work does.
  if (page !== wantedPage) setWantedPage(page);
  if (detailId && !detail) setDetailId(null);
  if (chosenIds.size > chosen.length) setChosenIds(new Set(chosenWorks.map(({ id }) => id)));

  const changeFilter = (change: Partial<WorksFilter>): void => {
    setFilter({ ...filter, ...change });
    setWantedPage(1);
  };
  const open = ({ id, mediaType, job, result }: PersonalWork): void => {
    if (!result) setDetailId(id);
    else if (mediaType === 'video') props.onSelectVideo(job);
    else props.onSelectImage(job, result, filtered.flatMap(toJobImage));
  };
  const toggle = ({ id }: PersonalWork): void => setChosenIds((ids) => ids.symmetricDifference(new Set([id])));
  const togglePage = (): void => {
    const ids = new Set(choosable);
    setChosenIds(isPageChosen ? chosenIds.difference(ids) : chosenIds.union(ids));
  };
  const leaveSelection = (): void => {
    setChosenIds(new Set());
    setSelecting(false);
  };
  const exportChosen = async (): Promise<void> => {
    setBusy(true);
    await props.onBatchExportImages(chosen).catch(() => undefined);
    setBusy(false);
  };
  const deleteChosen = async ({ purgeFromRecycleBin }: DeleteResultChoice): Promise<void> => {
    setBusy(true);
    const { failed } = await props.onBatchDeleteImages(chosen, purgeFromRecycleBin).catch(() => ({ failed: 1 }));
    setDeleting(false);
    setBusy(false);
    if (failed === 0) leaveSelection();
  };

  return (
    <>
      <header className={styles.head}>
        {props.tabs}
        {isSelecting ? (
          <div role="group" aria-label="批量管理操作" className={styles.tools}>
            <span>已选择 {chosen.length} 张</span>
            <Button size="small" variant="plain" disabled={choosable.length === 0 || isBusy} onClick={togglePage}>
              {isPageChosen ? '取消全选' : '全选当前页'}
            </Button>
            <Button
              size="small"
              variant="plain"
              disabled={chosen.length === 0 || isBusy}
              onClick={() => setChosenIds(new Set())}
            >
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
            <Button icon={X} disabled={isBusy} onClick={leaveSelection}>
              退出选择
            </Button>
          </div>
        ) : (
          <Button
            icon={CheckSquare}
            onClick={() => {
              setDetailId(null);
              setSelecting(true);
            }}
          >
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
          onChange={(mediaType) => changeFilter({ mediaType })}
        />
        <Select
          label={uiTexts.usedModel}
          value={filter.modelId}
          options={[{ value: 'all', label: '全部模型' }, ...listWorkModels(works)]}
          onChange={(modelId) => changeFilter({ modelId })}
        />
        <Field
          icon={Search}
          aria-label="搜索作品名称或 ID"
          placeholder="搜索作品名称或 ID"
          className={styles.search}
          value={filter.search}
          onChange={(event) => changeFilter({ search: event.currentTarget.value })}
        />
        <DateField aria-label="创建日期" value={filter.date} onChange={(date) => changeFilter({ date })} />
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
                  <th className={styles.check}>
                    <CheckBox
                      aria-label="全选当前页图片"
                      checked={isPageChosen}
                      disabled={choosable.length === 0}
                      onChange={togglePage}
                    />
                  </th>
                )}
                <th>预览</th>
                <th>作品名称</th>
                <th>类型</th>
                <th>创建时间</th>
                <th>{uiTexts.usedModel}</th>
                <th>尺寸</th>
                <th>状态</th>
                <th>操作</th>
              </tr>
            </thead>
            <tbody>
              {shown.map((work) => (
                <PersonalWorkRow
                  key={work.id}
                  work={work}
                  actions={createWorkActions(work, props)}
                  isInGallery={props.galleryPaths.has(work.path)}
                  isShown={work.id === detail?.id}
                  isSelecting={isSelecting}
                  canBeChosen={choosable.includes(work.id)}
                  isChosen={chosenIds.has(work.id)}
                  onToggle={() => toggle(work)}
                  onOpen={() => open(work)}
                  onShow={() => setDetailId(work.id)}
                />
              ))}
            </tbody>
          </table>
          {shown.length === 0 && <p className={styles.empty}>没有符合筛选条件的作品</p>}
        </div>
        {detail && (
          <WorkDetail
            work={detail}
            actions={createWorkActions(detail, props)}
            onOpen={() => open(detail)}
            onClose={() => setDetailId(null)}
          />
        )}
      </div>
      <PageSwitch
        total={`共 ${filtered.length} 条记录`}
        size="10 条/页"
        page={page}
        pageCount={pageCount}
        onChange={setWantedPage}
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
