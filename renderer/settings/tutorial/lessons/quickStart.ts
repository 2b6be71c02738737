/*
 * Gives the manual its first chapter, a walk from login to the exported picture. Besides standing
 * first in tutorialTopics, this object is what getTutorialTopic returns for an id it doesn't know,
 * so it has to make sense to a reader who arrives without having chosen it. It holds text and ids
 * only.
 */
import type { TutorialTopic } from '../TutorialTopic.ts';

/**
 * The summary promises six steps and names them in order, so adding, removing or moving a step
 * means rewriting the summary as well. The picture is the one of the image workspace, the same
 * page that the destination "image" opens from the chapter.
 */
export const quickStart: TutorialTopic = {
  id: 'quick-start',
  group: '开始使用',
  navLabel: '快速开始',
  eyebrow: '第一次使用',
  title: '从登录到交付，完成第一次创作',
  summary: '第一次使用时跟着这六步走：登录、选工作区、放图、设参数、提交，再挑图导出。',
  duration: '约 6 分钟',
  icon: 'sparkles',
  destination: 'image',
  actionLabel: '前往图片生成',
  highlights: ['登录与积分', '单张试生成', '核对报价', '导出成片'],
  media: [
    {
      id: 'image-generation-workspace',
      src: './assets/tutorial/image-generation-workspace.webp',
      alt: 'Tovira图片生成工作台，左侧是商品图，右侧是参数与提示词',
      caption: '第一次创作从这里开始：先放商品图，再设参数，最后点右上角生成。',
    },
  ],
  steps: [
    {
      id: 'quick-login',
      title: '登录并核对账号',
      body: '登录后先看侧边栏底部的账号卡片，确认账号名称和剩余积分都是你的。每次生成都会从这个账号预留积分，账号不对时先退出再登录。',
      details: ['没有账号时，在登录页切换到“创建账号”。', '多人共用电脑时，每个账号只看得到自己的作品。'],
    },
    {
      id: 'quick-workspaces',
      title: '选对工作区',
      body: '做主图、场景图和海报用“图片生成”；让主图动起来用“视频生成”；要给多件商品成套出图，或精修一张图片，就进入“无限画布”所在的页面。',
      details: ['拿不准时先用图片生成，结果随时可以送去精修。', '切换页面不会中断已经提交的任务。'],
    },
    {
      id: 'quick-input',
      title: '导入一张清晰的商品图',
      body: '点击“添加图片”或把文件拖进左侧区域。商品完整、对焦清楚、光线均匀的原图最容易保持外形和文字，杂乱背景不必提前抠除。',
      details: ['支持 JPG、PNG 和 WebP，单张不超过 20MB。', '先只放一张，满意后再批量添加。'],
    },
    {
      id: 'quick-config',
      title: '设置模型、参数和提示词',
      body: '在右侧依次选择模型、质量、比例和张数，再点一个下方模板。模板会填好基础提示词，你只需要补上商品名称、使用场景和不能改变的地方。',
      details: ['第一次建议用标准质量，只出 1 张。', '选择“自定义”时，只发送你自己写的内容。'],
    },
    {
      id: 'quick-submit',
      title: '核对积分并提交',
      body: '生成按钮上写着本次需要的积分。点击后会列出商品图、模型、张数和消耗，确认无误再提交；提交后可以继续准备下一件商品。',
      details: ['余额不足时不会提交任务，也不会扣积分。', '不想每次确认，可以在设置的生成保护里关闭。'],
    },
    {
      id: 'quick-deliver',
      title: '检查结果并导出',
      body: '成片出现在页面下方。点开大图核对外形、文字和颜色，再导出到本机或加入个人图库。没有选中的图片也会留在个人中心的作品里。',
      details: ['导出目录和命名规则在设置里统一修改。', '个别图片失败时，可以只重新生成失败的那一张。'],
    },
  ],
  tips: [
    '先用一张图片走完整个流程，再放大到整批商品，最省时间也最省积分。',
    '把满意的提示词留在模板之外的文档里，下次换商品时直接粘贴使用。',
  ],
  relatedTopicIds: ['image-generation', 'generation-queues', 'settings-update'],
};
