import { tutorialFaqEntries } from './tutorialFaqEntries.ts';
import type { TutorialTopic } from './TutorialTopic.ts';

/** The chapter that shows the questions in place of steps. */
export const faqTopic: TutorialTopic = {
  id: 'faq',
  group: '支持与安全',
  navLabel: '常见问题',
  eyebrow: '按现象快速排查',
  title: '常见问题与安全反馈',
  summary: '按生成、质量、队列、画布、作品、安装和支付分类查找答案；仍无法解决时再提交脱敏反馈。',
  duration: `${tutorialFaqEntries.length} 个问题`,
  icon: 'help',
  highlights: ['分类检索', '安全反馈', '不泄露凭据', '保留任务证据'],
  media: [
    {
      id: 'tutorial-center-overview',
      src: './assets/tutorial/tutorial-center-overview.webp',
      alt: 'Tovira使用教程中心，左侧是独立章节，右侧显示步骤和建议',
      caption: '教程中心按功能拆分章节，常见问题可单独搜索。',
    },
  ],
  steps: [],
  tips: [],
  relatedTopicIds: ['quick-start', 'settings-update', 'install-security'],
};
