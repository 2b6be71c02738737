/*
 * Lists the projects as cards and lets the user open, create, select and delete them. The cards,
 * the loading state and the error come from list.store, to which the hub subscribes; the
 * selection, the question before a deletion and the running creation are its own state. chosenIds
 * decides what a press on a card means: null opens the project, an array toggles it. Deleting one
 * project or a selection fills the same deletion state, which brings up the dialog.
 */
import { CheckCheck, FilePlus2, ImagePlus, ListChecks, Trash2, X } from 'lucide-react';
import { useEffect, useMemo, useState, useSyncExternalStore } from 'react';
import { errorMessage } from '../../utils/errorMessage.ts';
import { onReceivedWorks } from '../../page/receivedWorks.ts';
import { emptyIllustrationUrl } from '../../assets/pictures.ts';
import { fillRows } from '../../ui/arrangeCards.ts';
import { Button } from '../../ui/Button.tsx';
import { CardList } from '../../ui/CardList.tsx';
import { classNames } from '../../ui/classNames.ts';
import { EmptyState } from '../../ui/EmptyState.tsx';
import { IconButton } from '../../ui/IconButton.tsx';
import { PartError } from '../../ui/PartError.tsx';
import { PartLoading } from '../../ui/PartLoading.tsx';
import rows from '../../ui/pictureRows.module.css';
import { findPreviewRatio, type RepairProjectList } from './createRepairProjectList.ts';
import { DeleteProjectsDialog } from './DeleteProjectsDialog.tsx';
import { RepairProjectCard } from './RepairProjectCard.tsx';
import styles from './RepairProjectHub.module.css';

interface RepairProjectHubProps {
  /**
   * Has to stay the same object between renders: the effect depends on it, and another one stops
   * the former list and refreshes the new one.
   */
  list: RepairProjectList;
  onOpen: (projectId: string) => void;
  /**
   * Has to settle only when the work is done, as both creation buttons stay disabled until then. A
   * rejection is shown in the intro.
   */
  onCreateBlank: () => Promise<void>;
  onCreateFromImage: () => Promise<void>;
}

/** Three lines below each picture; the style sheet knows it too. */
const captionHeight = 62;

/** Where the user's retouch projects are found again, made and deleted. */
export function RepairProjectHub({ list, onOpen, onCreateBlank, onCreateFromImage }: RepairProjectHubProps) {
  // React compares what get answers, so it must give the same object until something has changed;
  // a new one each time would render without end.
  const { cards, isLoading, error } = useSyncExternalStore(list.store.subscribe, list.store.get);
  /** In the order in which they were chosen; null while none can be. */
  const [chosenIds, setChosenIds] = useState<readonly string[] | null>(null);
  /** What the open question is about. */
  const [deletion, setDeletion] = useState<{ ids: readonly string[]; title?: string } | null>(null);
  // One creation at a time: either kind disables both buttons, though only "blank" shows the busy
  // sign.
  const [creating, setCreating] = useState<'blank' | 'image' | null>(null);
  const [creationError, setCreationError] = useState('');
  useEffect(() => {
    // Nobody waits for this promise; what the hub shows of a refresh is what it reads from the
    // store.
    const refresh = (): void => void list.refreshRepairProjectList();
    refresh();
    const stopFollowing = onReceivedWorks(refresh);
    return () => {
      // First the subscription ends, so that works received later can't ask a stopped list for a
      // refresh.
      stopFollowing();
      list.stop();
    };
  }, [list]);

  // The ratios are worked out once for a set of cards and then serve every width. The function
  // also stays the same until the cards change, and so does the arrange prop.
  const arrange = useMemo(() => {
    const ratios = cards.map(findPreviewRatio);
    return (width: number) => fillRows(ratios, width, captionHeight);
  }, [cards]);
  // Projects that have gone from the list drop out here, not in the state. With chosenIds [a, b]
  // and b deleted, chosen is [a], and the count, the deletion and the next toggle go by that.
  const chosen = chosenIds?.filter((id) => cards.some((card) => card.id === id)) ?? [];
  // Comparing lengths is enough, because chosen holds only ids of present cards and toggle adds
  // none twice.
  const areAllChosen = chosen.length === cards.length;
  // Starts from chosen, which also clears ids of vanished projects out of the state. It would turn
  // null into an array and so begin a selection; the cards call it only when one has begun.
  const toggle = (id: string): void =>
    setChosenIds(chosen.includes(id) ? chosen.filter((other) => other !== id) : [...chosen, id]);
  const create = async (kind: 'blank' | 'image'): Promise<void> => {
    setCreating(kind);
    setCreationError('');
    try {
      await (kind === 'blank' ? onCreateBlank() : onCreateFromImage());
    } catch (failure) {
      const fallback = kind === 'blank' ? '创建空白修图项目失败，请重试。' : '导入图片失败，请重试。';
      setCreationError(errorMessage(failure, fallback));
    }
    // Reached after a failure too, since the catch doesn't throw again. Otherwise both buttons
    // would stay disabled.
    setCreating(null);
  };

  return (
    <div className={styles.hub}>
      <header className={styles.bar}>
        <Button icon={ImagePlus} disabled={creating !== null} onClick={() => void create('image')}>
          从图片创建
        </Button>
        <Button
          variant="primary"
          icon={FilePlus2}
          isBusy={creating === 'blank'}
          disabled={creating !== null}
          onClick={() => void create('blank')}
        >
          新建空白项目
        </Button>
      </header>
      <div className={styles.intro}>
        <h1>AI修图</h1>
        <p className="muted">每张图片都会保存为独立修图项目，随时退出，也能稍后继续编辑。</p>
        {creationError && (
          <p role="alert" className={styles.failure}>
            {creationError}
          </p>
        )}
      </div>
      {error && <PartError text={error} onRetry={() => void list.refreshRepairProjectList()} />}
      {cards.length > 0 ? (
        <>
          <div className={styles.head}>
            <h2>我的修图项目</h2>
            <span className={classNames('faint', styles.note)}>按最近更新时间排列</span>
            <span className="faint">{cards.length} 个项目</span>
            {chosenIds === null ? (
              <Button size="small" variant="plain" icon={ListChecks} onClick={() => setChosenIds([])}>
                多选
              </Button>
            ) : (
              <>
                <Button
                  size="small"
                  variant="plain"
                  icon={CheckCheck}
                  onClick={() => setChosenIds(areAllChosen ? [] : cards.map(({ id }) => id))}
                >
                  {areAllChosen ? '取消全选' : '全选'}
                </Button>
                <Button
                  size="small"
                  variant="plain-danger"
                  icon={Trash2}
                  disabled={chosen.length === 0}
                  onClick={() => setDeletion({ ids: chosen })}
                >
                  {`删除选中 ${chosen.length || ''}`}
                </Button>
                <IconButton icon={X} size="small" label="退出多选" onClick={() => setChosenIds(null)} />
              </>
            )}
          </div>
          <CardList aria-label="我的修图项目" className={classNames(rows.rows, styles.cards)} arrange={arrange}>
            {(index, place) => {
              // The places come from arrange, which got one ratio for each of these same cards;
              // the assertion rests on that.
              const card = cards[index]!;
              return (
                <RepairProjectCard
                  key={card.id}
                  card={card}
                  place={place}
                  isChosen={chosenIds === null ? null : chosen.includes(card.id)}
                  onPress={() => (chosenIds === null ? onOpen(card.id) : toggle(card.id))}
                  onDelete={() => setDeletion({ ids: [card.id], title: card.title })}
                />
              );
            }}
          </CardList>
        </>
      ) : isLoading ? (
        <PartLoading text="正在读取修图项目…" />
      ) : (
        !error && (
          <EmptyState
            className={styles.empty}
            picture={emptyIllustrationUrl}
            title="还没有修图项目。也可以在图片右键菜单选择“进入个人画布修复”。"
          />
        )
      )}
      {deletion && (
        <DeleteProjectsDialog
          {...deletion}
          onDelete={list.deleteRepairProjects}
          onClose={() => setDeletion(null)}
          onDeleted={() => {
            setDeletion(null);
            // Without a title it was the selection that has been deleted, so selecting ends with
            // it. deletion is still the value of this render, although its state has just been set
            // to null.
            if (!deletion.title) setChosenIds(null);
          }}
        />
      )}
    </div>
  );
}
