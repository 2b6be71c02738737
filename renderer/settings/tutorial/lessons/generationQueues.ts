/*
 * Holds the chapter on queues for images and videos as plain data; it is rendered by the same
 * components as any other lesson.
 */
import type { TutorialTopic } from '../TutorialTopic.ts';

/**
 * The six steps follow the life of a queue: open, add, edit, start, deal with failures, restore
 * after a restart. Keep that order, as the position gives the shown number. The chapter covers
 * both queues, but has room for one destination, so the button leads to the image page and its
 * label says so. In each picture, id and src name the same file and have to be changed together,
 * since the type of src does not tie it to the id beside it.
 */
export const generationQueues: TutorialTopic = {
  id: 'generation-queues',
  group: 'AI 创作',
  navLabel: '生成队列',
  eyebrow: '连续创作',
  title: '让图片和视频任务按项目独立排队',
  summary: '把多件商品分别放进队列，每项保存自己的提示词和参数，准备好后一起开始。',
  duration: '约 7 分钟',
  icon: 'queue',
  destination: 'image',
  actionLabel: '打开图片队列入口',
  highlights: ['独立参数', '先备后跑', '失败重试', '重启恢复'],
  media: [
    {
      id: 'image-generation-queue',
      src: './assets/tutorial/image-generation-queue.webp',
      alt: '图片排队生成窗口，顶部是添加任务的三个入口，下方是队列项目',
      caption: '图片队列：添加、调整、开始，每项都有自己的参数。',
    },
    {
      id: 'video-generation-queue',
      src: './assets/tutorial/video-generation-queue.webp',
      alt: '视频排队生成窗口，每个项目显示首帧、提示词和视频参数',
      caption: '视频队列：每张首帧都是一个独立项目。',
    },
  ],
  steps: [
    {
      id: 'queue-open',
      title: '从顶部打开队列',
      body: '图片和视频页面的右上角都有“排队”按钮，旁边的数字是还没有完成的项目数。两个队列互不占用，可以同时各跑一项。',
      details: ['打开队列不会影响页面上正在编辑的内容。', '队列窗口关闭后，任务仍然继续。'],
    },
    {
      id: 'queue-add',
      title: '添加项目',
      body: '可以一次选多张图片，每张成为一个独立草稿；也可以复制主界面当前的配置，把图片、提示词和全部参数一起存进队列。',
      details: ['图片队列还可以新建不需要商品图的文生图任务。', '新加入的项目都是草稿，不会自动开始。'],
    },
    {
      id: 'queue-edit',
      title: '逐项调整',
      body: '直接在项目里修改提示词；需要换模型、比例或参考图时，点“打开工作台调整”，改完保存回队列。正在调整的项目会等你保存后才开始。',
      details: ['每个项目只使用自己保存的参数。', '退出编辑会放弃这次改动，原项目保持不变。'],
    },
    {
      id: 'queue-start',
      title: '开始已准备好的项目',
      body: '点击底部的开始按钮，完整的草稿会按顺序提交，缺少图片或提示词的项目会留在原处等待补全。每项在真正提交时才重新核对价格和余额。',
      details: ['开始前先看底部的项目数量。', '运行期间仍然可以继续添加草稿。'],
    },
    {
      id: 'queue-failure',
      title: '处理失败、取消和重试',
      body: '失败的项目会保留原因和参数，可以按原参数重试，也可以调整后再开始。取消只影响当前项目，已经成功生成的图片会保留并按实际结果结算。',
      details: ['先读失败原因，再决定是否重试。', '连续失败时换一个模型，比反复重试更有效。'],
    },
    {
      id: 'queue-restore',
      title: '重启后安全恢复',
      body: '应用意外关闭后，队列会随账号恢复。已经提交的任务继续等待原来的结果，不会重复提交；排队中的项目会自动接着生成，草稿仍然等你开始。',
      details: ['恢复后先刷新一次，再检查作品和积分流水。', '不确定是否成功时，不要立刻重新生成。'],
    },
  ],
  tips: [
    '相同风格的商品先在主界面调好一项，再复制配置到队列，只替换商品图。',
    '队列里已结束的记录可以随时清理，作品和积分流水不受影响。',
  ],
  relatedTopicIds: ['image-generation', 'video-generation', 'personal-center'],
};
