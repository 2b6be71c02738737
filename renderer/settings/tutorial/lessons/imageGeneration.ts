/*
 * Holds the chapter on making product images as plain data, from the choice of a mode to checking
 * the results.
 */
import type { TutorialTopic } from '../TutorialTopic.ts';

/**
 * The search of the manual covers the whole record, so words in details and tips help to find this
 * chapter too. Limits such as 1 to 10 images are written out by hand in the texts and do not
 * follow a change in the image page. Within a step each detail must be a different text, because
 * it serves as the React key. The account chapter is not among the related ones here; links go one
 * way, and each chapter lists its own.
 */
export const imageGeneration: TutorialTopic = {
  id: 'image-generation',
  group: 'AI 创作',
  navLabel: '图片生成',
  eyebrow: '图片工作台',
  title: '从商品原图制作完整电商视觉',
  summary: '从选择生成模式、准备商品图到检查每张成片，按顺序完成一次完整的制作。',
  duration: '约 10 分钟',
  icon: 'image',
  destination: 'image',
  actionLabel: '打开图片工作台',
  highlights: ['生成模式', '参数与比例', '模板提示词', '逐张检查'],
  media: [
    {
      id: 'image-generation-workspace',
      src: './assets/tutorial/image-generation-workspace.webp',
      alt: '图片生成工作台，左侧是已上传的商品图，右侧是模型、质量、比例、张数和提示词',
      caption: '图片工作台：左侧放商品图，右侧选参数与提示词，下方挑选成片。',
    },
  ],
  steps: [
    {
      id: 'image-mode',
      title: '选择生成模式',
      body: '只有文字时用文生图；有商品原图时用商品图生图；想借用另一张图片的风格或构图时，用参考图生图。放入商品图后，系统会自动切换到合适的模式。',
      details: ['参考图生图需要一张商品主图和至少一张参考图。', '当前模型不支持的模式会标明原因。'],
    },
    {
      id: 'image-assets',
      title: '准备商品图',
      body: '选一张主体完整、光线均匀的原图。一次放入多张时，每张都按独立商品处理，不会混在同一张成片里；同一商品的其他角度请作为参考图添加。',
      details: ['点击图片左下角可以放大检查原图。', '移除素材不会删除你电脑里的原文件。'],
    },
    {
      id: 'image-parameters',
      title: '设置模型、质量和张数',
      body: '模型决定画面风格、可选比例和单价；质量越高，细节越多，积分也越多；张数是每件商品的成片数量。总消耗会随选择实时更新。',
      details: [
        '先用标准质量试方向，定稿时再提高。',
        '张数可以直接点选，也可以输入 1 到 10。',
        '浅灰色的选项在当前模型下不可用。',
      ],
    },
    {
      id: 'image-ratio',
      title: '处理不同的画面比例',
      body: '成片比例和原图不同时有三种办法：不适配，由模型自行构图；本地背景延展，免费补齐边缘；AI 扩图，先报价，确认后才付费补全画面。',
      details: ['纯色或简单背景用本地背景延展就够了。', 'AI 扩图只在你点击确认后才会扣积分。'],
    },
    {
      id: 'image-prompt',
      title: '用模板写出真实的提示词',
      body: '选一个模板作为起点，再补充商品材质、摆放环境和光线。只写商品真实具备的特征，容量、功效和认证等信息不要交给模型发挥。',
      details: [
        '把“保持外形、颜色和标签文字不变”写在最前面。',
        '一次只改一两处，才知道是哪句话起了作用。',
        '没有思路时，点“AI 生成提示词”得到一份初稿。',
      ],
    },
    {
      id: 'image-result',
      title: '逐张检查成片',
      body: '放大每一张，重点看商品轮廓、标签文字、手指和倒影。满意的加入图库或导出；只差一点的送去 AI 修图，不必整张重新生成。',
      details: ['对比预览可以把原图和成片放在一起看。', '从结果区隐藏图片，不会删除历史作品。'],
    },
  ],
  tips: [
    '同一件商品先定下一张最满意的主图，再用它做参考图延伸出整套场景。',
    '上架前再核对一次平台对主图背景、文字和比例的要求。',
  ],
  relatedTopicIds: ['generation-queues', 'library-results', 'personal-canvas'],
};
