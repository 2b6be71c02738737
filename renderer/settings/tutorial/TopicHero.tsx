/*
 * Draws the head of a chapter from its topic record: icon, titles, reading time, highlights and,
 * if there are any, pictures. It keeps no state and is used for the question chapter as well as
 * for the ordinary ones.
 */
import { Tag } from '../../ui/Tag.tsx';
import styles from './TopicHero.module.css';
import { tutorialIcons } from './tutorialIcons.ts';
import { tutorialMediaById } from './tutorialMediaById.ts';
import type { TutorialTopic } from './TutorialTopic.ts';

/** What a chapter is about, with pictures of the screens. */
export function TopicHero({ topic, titleId }: { topic: TutorialTopic; titleId: string }) {
  // Highlights serve as their own React keys and must differ within a chapter. Pictures are found
  // in tutorialMediaById by their id and loaded lazily.
  const { navLabel, eyebrow, title, summary, duration, icon, highlights, media } = topic;
  // Needs the capital letter, because JSX takes a lowercase name for an HTML element. The heading
  // below carries the titleId of the caller, who points aria-labelledby at it.
  const Icon = tutorialIcons[icon];
  return (
    <>
      <header className={styles.hero}>
        <span className={styles.icon}>
          <Icon size={20} aria-hidden />
        </span>
        <div>
          <p className="eyebrow">{eyebrow}</p>
          <h3 id={titleId}>{title}</h3>
          <p>{summary}</p>
        </div>
        <small className={styles.duration}>{duration}</small>
      </header>
      <section aria-label={`${navLabel}内容重点`} className={styles.highlights}>
        {highlights.map((highlight) => (
          <Tag key={highlight}>{highlight}</Tag>
        ))}
      </section>
      {media.length > 0 && (
        <section aria-label={`${navLabel}界面示例`} className={styles.media}>
          {media.map(({ id, alt, caption }) => (
            <figure key={id}>
              <img src={tutorialMediaById[id]} alt={alt} loading="lazy" />
              <figcaption className="quiet">{caption}</figcaption>
            </figure>
          ))}
        </section>
      )}
    </>
  );
}
