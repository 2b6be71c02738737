/*
 * Lays out an ordinary chapter: numbered steps, advice, links to related chapters and, where the
 * chapter has one, a button that leads to a page of the app. Everything comes from the topic
 * record. The two callbacks differ in reach: one changes the chapter within the manual, the other
 * leaves it.
 */
import { ArrowRight, Lightbulb } from 'lucide-react';
import { Button } from '../../ui/Button.tsx';
import styles from './LessonSteps.module.css';
import { tutorialIcons } from './tutorialIcons.ts';
import type { TutorialDestination, TutorialTopic } from './TutorialTopic.ts';
import { getTutorialTopic } from './tutorialTopics.ts';

interface LessonStepsProps {
  /**
   * Its texts for details and tips double as React keys, so no detail may occur twice within a
   * step and no tip twice within a chapter.
   */
  topic: TutorialTopic;
  /**
   * Receives an id from relatedTopicIds. The label of each link is looked up with
   * getTutorialTopic, so a renamed chapter shows its new name here by itself.
   */
  onSelectTopic: (id: string) => void;
  onNavigate: (destination: TutorialDestination) => void;
}

/** What to do, one step after the other, and where to go from there. */
export function LessonSteps({ topic, onSelectTopic, onNavigate }: LessonStepsProps) {
  // The footer needs both destination and actionLabel; a chapter with only one of them gets no
  // button.
  const { navLabel, steps, tips, relatedTopicIds, destination, actionLabel } = topic;
  // Step numbers come from the position in the array, padded to two digits: index 0 gives 01 and
  // index 11 gives 12. Moving a step in the record therefore renumbers the list. A step without
  // details gets no list of hints.
  return (
    <>
      <section aria-label={`${navLabel}操作步骤`}>
        <h4 className={styles.heading}>
          按顺序完成<small>{steps.length} 步</small>
        </h4>
        <ol className={styles.steps}>
          {steps.map(({ id, title, body, details }, index) => (
            <li key={id}>
              <span className={styles.number}>{String(index + 1).padStart(2, '0')}</span>
              <div>
                <h5>{title}</h5>
                <p>{body}</p>
                {details.length > 0 && (
                  <section aria-label={`${title}提示`}>
                    <ol className={styles.details}>
                      {details.map((detail) => (
                        <li key={detail}>{detail}</li>
                      ))}
                    </ol>
                  </section>
                )}
              </div>
            </li>
          ))}
        </ol>
      </section>
      <section aria-label={`${navLabel}使用建议`} className={styles.tips}>
        <h4>
          <Lightbulb size={16} aria-hidden />
          使用建议
        </h4>
        <ul className="muted">
          {tips.map((tip) => (
            <li key={tip}>{tip}</li>
          ))}
        </ul>
      </section>
      <section aria-label="相关教程" className={styles.related}>
        <span>继续了解</span>
        {relatedTopicIds.map((id) => (
          <Button key={id} size="small" onClick={() => onSelectTopic(id)}>
            {getTutorialTopic(id).navLabel}
          </Button>
        ))}
      </section>
      {destination && actionLabel && (
        <footer className={styles.action}>
          <p className="quiet">教程会关闭，并切换到对应工作区。</p>
          <Button
            size="large"
            variant="primary"
            icon={destination === 'settings' ? tutorialIcons.settings : ArrowRight}
            onClick={() => onNavigate(destination)}
          >
            {actionLabel}
          </Button>
        </footer>
      )}
    </>
  );
}
