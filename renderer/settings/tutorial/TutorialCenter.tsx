/*
 * Puts the manual together in a dialog: the list of chapters on one side, the chosen chapter on
 * the other. It owns the chapter id and the state of the question list, and hands both down with
 * their setters. The chapter with the id 'faq' gets the question list in place of steps.
 */
import { useRef, useState } from 'react';
import { appAvatarImageUrl } from '../../assets/pictures.ts';
import { Dialog } from '../../ui/Dialog.tsx';
import { Tag } from '../../ui/Tag.tsx';
import { FaqList, initialFaqView } from './FaqList.tsx';
import { formatTutorialVersionBadge } from './formatTutorialVersionBadge.ts';
import { LessonSteps } from './LessonSteps.tsx';
import { TopicHero } from './TopicHero.tsx';
import { TopicNavigation } from './TopicNavigation.tsx';
import styles from './TutorialCenter.module.css';
import type { TutorialDestination } from './TutorialTopic.ts';
import { getTutorialTopic } from './tutorialTopics.ts';

interface TutorialCenterProps {
  /** Absent until it is known. */
  currentVersion?: string | undefined;
  /**
   * Read only when the manual is mounted; a later change of this prop does not switch the chapter.
   */
  initialTopicId?: string;
  onClose: () => void;
  /** Closes the manual too. */
  onNavigate: (destination: TutorialDestination) => void;
}

/** The manual: chapters beside their list. */
export function TutorialCenter({
  currentVersion,
  initialTopicId = 'quick-start',
  onClose,
  onNavigate,
}: TutorialCenterProps) {
  const [topicId, setTopicId] = useState(initialTopicId);
  // Kept here rather than in FaqList, because the section below is keyed by chapter and rebuilt on
  // each switch. Search and open answers thus survive a visit to another chapter.
  const [faqView, setFaqView] = useState(initialFaqView);
  // A ref, so that the returnsFocus callback sees the current value even without another render.
  const isLeaving = useRef(false);
  const topic = getTutorialTopic(topicId);
  const navigate = (destination: TutorialDestination): void => {
    // Must be set before onNavigate, which closes the manual: the dialog then does not pull the
    // focus back from the page being opened. An ordinary close leaves it false, and the focus
    // returns.
    isLeaving.current = true;
    onNavigate(destination);
  };
  return (
    <Dialog
      width="tutorial"
      className={styles.center}
      title="Tovira使用教程"
      subtitle="按功能选择独立章节，结合真实界面截图完成创作、画布、作品管理和安全更新。"
      head={
        <>
          <img src={appAvatarImageUrl} alt="" className={styles.robot} />
          <Tag className={styles.version}>{formatTutorialVersionBadge(currentVersion)}</Tag>
        </>
      }
      closeLabel="关闭使用教程"
      closesOutside
      returnsFocus={() => !isLeaving.current}
      onClose={onClose}
    >
      <TopicNavigation currentId={topic.id} onSelect={setTopicId} />
      <p role="status" aria-atomic className="visually-hidden">
        {topic.navLabel}：{topic.title}
      </p>
      <section key={topic.id} aria-labelledby="tutorial-topic-title" className={styles.topic}>
        <TopicHero topic={topic} titleId="tutorial-topic-title" />
        {topic.id === 'faq' ? (
          <FaqList view={faqView} onChange={setFaqView} />
        ) : (
          <LessonSteps topic={topic} onSelectTopic={setTopicId} onNavigate={navigate} />
        )}
      </section>
    </Dialog>
  );
}
