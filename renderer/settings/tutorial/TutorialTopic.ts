import type { AppPage } from '../../page/AppState.ts';
import type { tutorialIcons } from './tutorialIcons.ts';
import type { TutorialMediaId } from './tutorialMediaById.ts';

/** A page of the app, or one of the three views of the gallery page. */
export type TutorialDestination = Exclude<AppPage, 'gallery'> | 'library' | 'personalCanvas' | 'infiniteCanvas';
export type TutorialGroup = '开始使用' | 'AI 创作' | '作品管理' | '支持与安全';

export interface TutorialMedia {
  id: TutorialMediaId;
  src: `./assets/tutorial/${TutorialMediaId}.webp`;
  alt: string;
  caption: string;
}

export interface TutorialStep {
  id: string;
  title: string;
  body: string;
  details: readonly string[];
}

/** One chapter of the manual. The search looks through the whole record. */
export interface TutorialTopic {
  id: string;
  group: TutorialGroup;
  /** Its name in the list. */
  navLabel: string;
  /** Stands above the title. */
  eyebrow: string;
  title: string;
  summary: string;
  /** How long it takes to read. */
  duration: string;
  icon: keyof typeof tutorialIcons;
  /** Where its button leads. */
  destination?: TutorialDestination;
  actionLabel?: string;
  highlights: readonly string[];
  media: readonly TutorialMedia[];
  steps: readonly TutorialStep[];
  tips: readonly string[];
  relatedTopicIds: readonly string[];
}
