/*
 * Sets out the chapter on making a video from a first frame, as data without logic. The steps keep
 * the order of the work: frame, model and format, prompt, queue, waiting, then watching the
 * result. The first frame comes before the model because some models take their aspect ratio from
 * it.
 */
import type { TutorialTopic } from '../TutorialTopic.ts';

/**
 * The destination "video" is a page name already and needs no entry in galleryViews. The group
 * decides the heading under which the chapter is listed, while its place in tutorialTopics decides
 * its position below that heading.
 */
export const videoGeneration: TutorialTopic = {
  id: 'video-generation',
  group: 'AI 创作',
  navLabel: '视频生成',
  eyebrow: '首帧生视频',
  title: '把商品主视觉转成稳定短视频',
  summary: '选一张干净的首帧，写清镜头怎样移动，让商品在几秒钟里稳定地动起来。',
  duration: '约 8 分钟',
  icon: 'video',
  destination: 'video',
  actionLabel: '打开视频工作台',
  highlights: ['首帧构图', '镜头动作', '实际用量结算', '完整回看'],
  media: [
    {
      id: 'video-generation-workspace',
      src: './assets/tutorial/video-generation-workspace.webp',
      alt: '视频生成工作台，包含首帧图片、视频模型、清晰度、时长和镜头描述',
      caption: '视频工作台：首帧决定画面，提示词只描述镜头和动作。',
    },
  ],
  steps: [
    {
      id: 'video-frame',
      title: '选择首帧',
      body: '首帧就是视频的第一个画面，商品的样子、位置和光线都从这里开始。选择主体完整、四周留有余地的图片，镜头移动时才不会切到边缘。',
      details: ['已经满意的生成图片最适合做首帧。', '首帧里的文字越少，画面越稳定。'],
    },
    {
      id: 'video-model',
      title: '选择模型和规格',
      body: '先选模型，再选比例、清晰度和时长。有的模型会直接沿用首帧的比例；有的模型固定带有声音。不可用的规格会自动换成当前模型支持的值。',
      details: ['先用较短时长确认动作，再生成长版本。', '清晰度和时长都会影响积分。'],
    },
    {
      id: 'video-prompt',
      title: '描述镜头和动作',
      body: '写清三件事：镜头怎样移动、商品怎样变化、光线是否变化。动作越少越稳定，例如“镜头缓慢推近，瓶身保持不动，光线由暗转亮”。',
      details: ['不用重复描述首帧里已经有的商品外观。', '避免在几秒钟里安排多个镜头。'],
    },
    {
      id: 'video-queue',
      title: '用队列准备多个视频',
      body: '多张首帧可以一次加入视频队列，每张单独保存提示词和规格。确认后，它们会按顺序生成，图片队列同时照常运行。',
      details: ['先完成一条样片，再批量开始其余项目。', '费用以每项提交时的服务端报价为准。'],
    },
    {
      id: 'video-progress',
      title: '等待、取消与恢复',
      body: '视频通常比图片慢，提交后可以切换页面或最小化窗口。取消后未完成的部分不再继续；应用重新打开时，会接着等待已经提交的任务。',
      details: ['完成时可以通过系统通知提醒你。', '长时间没有变化时先刷新，不要重复提交。'],
    },
    {
      id: 'video-review',
      title: '回看并导出',
      body: '从头到尾播放一遍，留意商品形状、标签和最后一帧。满意后加入图库或导出；只有结尾不理想时，可以缩短时长再生成一次。',
      details: ['放到全屏再看一遍边缘和细小文字。', '导出会保留模型给出的原始画质。'],
    },
  ],
  tips: [
    '把最关键的卖点放在前两秒，短视频平台的观众很少等到最后。',
    '按用量结算的模型会先预留较多积分，完成后自动退回没有用到的部分。',
  ],
  relatedTopicIds: ['generation-queues', 'library-results', 'personal-center'],
};
