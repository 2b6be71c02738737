/*
 * Renders release notes as a list of buttons, with the text of the open one below its button. The
 * list keeps no state: a click reports the id, the owner changes expandedId, and the next render
 * opens or closes the text. Dates are turned into the reader's format on the way.
 */
import { ChevronDown } from 'lucide-react';
import type { UpdateAnnouncement } from './updateAnnouncements.ts';
import { Tag } from '../../ui/Tag.tsx';
import styles from './AnnouncementList.module.css';

interface AnnouncementListProps {
  announcements: readonly UpdateAnnouncement[];
  /** At most one is open. */
  expandedId: string | null;
  /** The beginning of the element ids. */
  idPrefix: string;
  /**
   * Called with the same id for opening and for closing, so the owner has to compare it with
   * expandedId.
   */
  onToggle: (id: string) => void;
}

/** Release notes of which one can be read whole. */
export function AnnouncementList({ announcements, expandedId, idPrefix, onToggle }: AnnouncementListProps) {
  return (
    <ul className={styles.list}>
      {announcements.map((announcement) => {
        // A version that begins with a digit gets a "v" in its tag, so 1.2.0 reads v1.2.0; one
        // that begins otherwise is shown as written.
        const { id, version, title, publishedAt } = announcement;
        const isExpanded = id === expandedId;
        // The prefix keeps element ids apart when two lists on one page show the same
        // announcement. The button names this id in aria-controls, and the text below carries it.
        const regionId = `${idPrefix}-${id}`;
        const date = formatReleaseDate(publishedAt);
        return (
          <li key={id}>
            <button
              type="button"
              title={`${title} · ${date}`}
              aria-expanded={isExpanded}
              aria-controls={regionId}
              className={styles.head}
              onClick={() => onToggle(id)}
            >
              <Tag tone={isExpanded ? 'accent' : 'neutral'}>{/^\d/.test(version) ? `v${version}` : version}</Tag>
              <strong className="one-line">{title}</strong>
              <time dateTime={publishedAt} className="faint">
                {date}
              </time>
              <ChevronDown size={14} aria-hidden />
            </button>
            {isExpanded && <AnnouncementText id={regionId} announcement={announcement} />}
          </li>
        );
      })}
    </ul>
  );
}

/**
 * The body of the open note, mounted only while it is open. Headings and items serve as React
 * keys, so headings must differ within a note and items within a section.
 */
function AnnouncementText({ id, announcement }: { id: string; announcement: UpdateAnnouncement }) {
  return (
    <div id={id} role="region" aria-label={announcement.title} className={styles.text}>
      <p>{announcement.summary}</p>
      {announcement.sections.map(({ heading, items }) => (
        <section key={heading}>
          <h3>{heading}</h3>
          <ul>
            {items.map((item) => (
              <li key={item}>{item}</li>
            ))}
          </ul>
        </section>
      ))}
    </div>
  );
}

/**
 * Built once and shared, since creating a formatter costs far more than using one. Month and day
 * are padded to two digits, so the dates line up.
 */
const releaseDay = new Intl.DateTimeFormat('zh-CN', { year: 'numeric', month: '2-digit', day: '2-digit' });

/** Release times are written without a time zone and mean the reader's own. What can't be read is shown as it is. */
function formatReleaseDate(publishedAt: string): string {
  // The "T" gives the standard form: "YYYY-MM-DD HH:mm" becomes "YYYY-MM-DDTHH:mm", which is read
  // as local time. With the space, parsing would be left to the engine.
  const time = new Date(publishedAt.replace(' ', 'T'));
  // The check has to come first, because format throws a RangeError on an invalid date and would
  // break the rendering of the list.
  return Number.isNaN(time.getTime()) ? publishedAt : releaseDay.format(time);
}
