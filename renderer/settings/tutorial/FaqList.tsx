/*
 * Shows the questions of the manual with a search field above them. The component holds no state:
 * query and open entries arrive as one FaqView, and each change goes out through onChange as a
 * whole new view.
 */
import { ChevronRight, Search } from 'lucide-react';
import { Field } from '../../ui/Field.tsx';
import styles from './FaqList.module.css';
import { tutorialFaqEntries } from './tutorialFaqEntries.ts';
import { toSearchText } from './toSearchText.ts';

interface FaqView {
  query: string;
  /**
   * May hold ids that the search hides at the moment, so those entries are open again once they
   * match.
   */
  openIds: ReadonlySet<string>;
}

/**
 * The first question starts open. Taking it by slice keeps this working with an empty list, where
 * the set is simply empty.
 */
export const initialFaqView: FaqView = {
  query: '',
  openIds: new Set(tutorialFaqEntries.slice(0, 1).map(({ id }) => id)),
};

interface FaqListProps {
  view: FaqView;
  onChange: (view: FaqView) => void;
}

/** Questions with their answers; a search hides the others and leaves them open or closed. */
export function FaqList({ view, onChange }: FaqListProps) {
  const { query, openIds } = view;
  const wanted = toSearchText(query.trim());
  // Category, question and answer are joined into one text, so a search can match in any of them.
  // Both sides go through toSearchText, as they would otherwise be compared in different forms.
  const entries = tutorialFaqEntries.filter(({ category, question, answer }) =>
    toSearchText(`${category} ${question} ${answer}`).includes(wanted),
  );
  const toggle = (id: string, isOpen: boolean): void => {
    // The browser also fires toggle when rendering sets the open attribute, not just on a click.
    // Such an event reports what the view already says, and is dropped here so that it causes no
    // needless change.
    if (isOpen === openIds.has(id)) return;
    const others = [...openIds].filter((openId) => openId !== id);
    // Builds a new set, as the one in the view is read-only and may still be in use by the current
    // render.
    onChange({ query, openIds: new Set(isOpen ? [...others, id] : others) });
  };
  return (
    <>
      <div className={styles.search}>
        <Field
          type="search"
          icon={Search}
          aria-label="搜索常见问题"
          placeholder="搜索错误提示、画布、积分或更新"
          value={query}
          onChange={(event) => onChange({ openIds, query: event.currentTarget.value })}
        />
        <span className="muted">
          {entries.length} / {tutorialFaqEntries.length}
        </span>
      </div>
      <div role="group" aria-label="常见问题列表" className={styles.list}>
        {entries.map(({ id, category, question, answer }) => (
          <details key={id} open={openIds.has(id)} onToggle={(event) => toggle(id, event.currentTarget.open)}>
            <summary>
              <ChevronRight size={14} aria-hidden />
              <span>
                <small className="faint">{category}</small>
                {question}
              </span>
            </summary>
            <p>{answer}</p>
          </details>
        ))}
        {entries.length === 0 && <p>没有匹配问题。可搜索更短的关键词，或从设置提交脱敏反馈。</p>}
      </div>
    </>
  );
}
