/*
 * Collects the chapters into one ordered list and offers lookup by id, grouping and search over
 * it. A search filters the flat list first and then passes the matches to the grouping, so both
 * views share the same headings and order.
 */
import { faqTopic } from './faqTopic.ts';
import { accountBilling } from './lessons/accountBilling.ts';
import { generationQueues } from './lessons/generationQueues.ts';
import { imageGeneration } from './lessons/imageGeneration.ts';
import { infiniteCanvas } from './lessons/infiniteCanvas.ts';
import { installSecurity } from './lessons/installSecurity.ts';
import { libraryResults } from './lessons/libraryResults.ts';
import { personalCanvas } from './lessons/personalCanvas.ts';
import { personalCenter } from './lessons/personalCenter.ts';
import { quickStart } from './lessons/quickStart.ts';
import { settingsUpdate } from './lessons/settingsUpdate.ts';
import { videoGeneration } from './lessons/videoGeneration.ts';
import { toSearchText } from './toSearchText.ts';
import type { TutorialGroup, TutorialTopic } from './TutorialTopic.ts';

/** In the order in which the arrow keys go through them. */
export const tutorialTopics: readonly TutorialTopic[] = [
  quickStart,
  accountBilling,
  imageGeneration,
  generationQueues,
  videoGeneration,
  libraryResults,
  personalCanvas,
  infiniteCanvas,
  personalCenter,
  settingsUpdate,
  installSecurity,
  faqTopic,
];

/**
 * The order of the headings. A group missing here makes its topics vanish from the grouped list,
 * though they can still be found by id.
 */
export const tutorialGroupOrder: readonly TutorialGroup[] = ['开始使用', 'AI 创作', '作品管理', '支持与安全'];

/**
 * A heading with its chapters; groupTutorialTopics returns none that is empty.
 */
export interface TutorialTopicGroup {
  group: TutorialGroup;
  topics: readonly TutorialTopic[];
}

/** An unknown id means the first chapter. */
export const getTutorialTopic = (id: string): TutorialTopic =>
  tutorialTopics.find((topic) => topic.id === id) ?? quickStart;

export function groupTutorialTopics(topics: readonly TutorialTopic[] = tutorialTopics): TutorialTopicGroup[] {
  // Within a group the topics keep their order from the list passed in. Library results stands
  // between two "AI 创作" chapters in the full list, but moves under "作品管理" here.
  return tutorialGroupOrder
    .map((group) => ({ group, topics: topics.filter((topic) => topic.group === group) }))
    .filter(({ topics: members }) => members.length > 0);
}

/** The topics that hold the words anywhere, in their groups; all of them for a blank query. */
export function searchTutorialTopics(query: string): TutorialTopicGroup[] {
  // Both sides are lowercased the same way, so "SHA256" and "sha256" find the same chapters.
  // Trimming makes a query of spaces count as blank.
  const wanted = toSearchText(query.trim());
  // The query is matched as one piece, not word by word. Serialising the topic reaches nested
  // steps, details and tips without naming the fields.
  return groupTutorialTopics(tutorialTopics.filter((topic) => toSearchText(JSON.stringify(topic)).includes(wanted)));
}
