/*
 * Lists the chapters in groups, narrowed by a search, and reports the chosen one to its owner.
 * Clicks and keys both end in onSelect, and the choice comes back as currentId. The search text
 * lives only here and has no effect on which chapter is open. The keys follow the order of
 * tutorialTopics rather than the filtered groups.
 */
import { ChevronRight, Search } from 'lucide-react';
import { type KeyboardEvent, useRef, useState } from 'react';
import { classNames } from '../../ui/classNames.ts';
import { Field } from '../../ui/Field.tsx';
import styles from './TopicNavigation.module.css';
import { tutorialIcons } from './tutorialIcons.ts';
import { searchTutorialTopics, tutorialTopics } from './tutorialTopics.ts';

interface TopicNavigationProps {
  currentId: string;
  onSelect: (id: string) => void;
}

/** The list of chapters, with a search through all they say. */
export function TopicNavigation({ currentId, onSelect }: TopicNavigationProps) {
  // Stays when another chapter is chosen, as long as this component remains mounted.
  const [query, setQuery] = useState('');
  // Limits the lookup for the focus to this list, so no element elsewhere on the page can be hit.
  const listRef = useRef<HTMLElement>(null);
  const groups = searchTutorialTopics(query);

  /** Goes through all chapters, also those that the search hides: then the focus stays. */
  const step = (event: KeyboardEvent, id: string): void => {
    const target = findTopicForKey(event.key, id);
    // Keys that lead nowhere, such as Tab and Enter, keep their usual effect, since preventDefault
    // comes after this.
    if (!target) return;
    // Arrows, Home and End would otherwise scroll the list as well.
    event.preventDefault();
    onSelect(target);
    // The button is found by its data attribute. The id stands between single quotes in the
    // selector, so a chapter id must not contain one.
    listRef.current?.querySelector<HTMLElement>(`[data-tutorial-topic='${target}']`)?.focus();
  };
  return (
    <aside className={styles.sidebar}>
      <div className={styles.intro}>
        <strong>教程目录</strong>
        <p>{tutorialTopics.length} 个独立章节 · 可搜索</p>
      </div>
      <Field
        type="search"
        icon={Search}
        aria-label="搜索教程章节"
        placeholder="搜索功能或问题"
        value={query}
        onChange={(event) => setQuery(event.currentTarget.value)}
      />
      <nav ref={listRef} aria-label="教程主题" className={styles.topics}>
        {groups.map(({ group, topics }) => (
          <div key={group} className={styles.group}>
            <p>{group}</p>
            {topics.map(({ id, icon, navLabel }) => {
              const Icon = tutorialIcons[icon];
              // Drives both the style and aria-current, so the eye and a screen reader get the
              // same answer.
              const isCurrent = id === currentId;
              return (
                <button
                  key={id}
                  type="button"
                  data-tutorial-topic={id}
                  aria-current={isCurrent ? 'page' : undefined}
                  className={classNames(styles.entry, isCurrent && 'is-active')}
                  onClick={() => onSelect(id)}
                  onKeyDown={(event) => step(event, id)}
                >
                  <Icon size={16} aria-hidden />
                  <span>{navLabel}</span>
                  <ChevronRight size={14} aria-hidden />
                </button>
              );
            })}
          </div>
        ))}
        {groups.length === 0 && <p>没有匹配章节，换一个关键词试试。</p>}
      </nav>
      <p className={styles.note}>最小化后已提交的受管任务仍会继续，完成时可通过 Windows 通知提醒。</p>
    </aside>
  );
}

/** The chapter that a key leads to from another; after the last comes the first. */
function findTopicForKey(key: string, id: string): string | undefined {
  // An unknown id gives -1, from which the down arrow leads to the first chapter.
  const index = tutorialTopics.findIndex((topic) => topic.id === id);
  // Targets may lie one outside the list on either side; the last line of the function brings them
  // back in.
  const targets: Record<string, number> = {
    ArrowDown: index + 1,
    ArrowRight: index + 1,
    ArrowUp: index - 1,
    ArrowLeft: index - 1,
    Home: 0,
    End: -1,
  };
  const target = targets[key];
  // With 10 chapters, down from the last gives 10 % 10 = 0, the first. Up from the first gives -1
  // % 10 = -1, which at() counts from the end, so it is the last, just as for End. The check
  // against undefined matters because 0 is a valid target.
  return target === undefined ? undefined : tutorialTopics.at(target % tutorialTopics.length)?.id;
}
