/*
 * Carries the text of the chapter on retouching a single picture, from opening it to exporting the
 * result. It is data only: tutorialTopics lists it, and its destination and media id are resolved
 * through lookup tables elsewhere in the manual. The steps move from layers and selections to
 * manual repair and then AI edits, because a selection made earlier limits the repairs that
 * follow.
 */
import type { TutorialTopic } from '../TutorialTopic.ts';

/**
 * The destination opens the gallery page in its personal canvas view, not a page of that name.
 * Several statements here have a twin among the FAQ entries whose ids begin with canvas-: what a
 * selection limits, when credits are charged and how saving works. Change them together, or the
 * manual contradicts itself.
 */
export const personalCanvas: TutorialTopic = {
  id: 'personal-canvas',
  group: 'AI 创作',
  navLabel: '个人画布',
  eyebrow: '单图精修与 AI 编辑',
  title: '用图层、选区、调整和 AI 完成单图交付',
  summary: '在不改动原图的前提下，用图层、选区和 AI 编辑把一张图片修到可以交付。',
  duration: '约 15 分钟',
  icon: 'canvas',
  destination: 'personalCanvas',
  actionLabel: '打开个人画布',
  highlights: ['图层与选区', '区域注释', '先报价后付费', 'PSD 分层导出'],
  media: [
    {
      id: 'personal-canvas-ai-edit',
      src: './assets/tutorial/personal-canvas-ai-edit.webp',
      alt: 'AI 修图编辑器，左侧是工具，中间是图片，右侧是 AI 图片修改面板',
      caption: 'AI 修图：左侧选工具，中间修图，右侧写要求并获取报价。',
    },
  ],
  steps: [
    {
      id: 'canvas-open',
      title: '打开要修的图片',
      body: '在图库、图片预览或无限画布里点“修图”，也可以在 AI 修图首页导入图片或新建空白项目。每张图片都有自己的修图项目，下次打开会接着上次继续。',
      details: ['原图始终保留，所有修改都写在项目里。', '第一次打开大图时，需要几秒钟准备预览。'],
    },
    {
      id: 'canvas-layers',
      title: '用图层安排画面',
      body: '添加的图片和文字各是一个图层，可以拖动、缩放和旋转，图片还能翻转。右键图层可以复制、粘贴、创建副本或删除；图片图层也可以单独导出。',
      details: ['选择“移动查看”，就能直接拖动图片和文字。', '四角透视适合把标签贴合到包装表面。'],
    },
    {
      id: 'canvas-selection',
      title: '圈出要处理的区域',
      body: '用矩形、椭圆、套索或选区画笔圈出区域，再点“智能优化选区边缘”，让它贴合商品轮廓。选区会限制之后的修复和调整，选区以外保持不变。',
      details: ['使用选区画笔时，按住 Alt 可以临时减去选区。', '羽化几个像素，修过的边缘会更自然。'],
    },
    {
      id: 'canvas-adjust',
      title: '修复瑕疵并调整颜色',
      body: '小污点和要删除的物体用“智能橡皮”涂抹，需要照搬旁边的纹理时用“仿制图章”。随后再调整曝光、对比度和色温，并用“分割对比”检查有没有改过头。',
      details: ['每次只修一处，方便撤销。', '商品颜色以实物为准，不要为了氛围调偏。'],
    },
    {
      id: 'canvas-ai',
      title: '让 AI 移除、替换或重绘',
      body: '在右侧写整体要求，或用“框选注释”在图上逐处标出要改的地方，一次最多 8 处。先获取报价，确认发送内容和积分后才会开始生成。',
      details: [
        '每条注释只写一个明确的改动，也可以附上自己的参考图。',
        '结果先列在右侧，由你决定加入画布还是替换原图。',
        '取消时，没有完成的部分不扣积分。',
        '要把画面扩展到新的比例，请在图片生成里使用 AI 扩图。',
      ],
    },
    {
      id: 'canvas-save',
      title: '保存、版本与导出',
      body: '编辑时会按设定的间隔自动保存，也可以随时手动保存。完成后导出 PNG、JPG 或 WebP，需要交给设计师继续修改时，导出保留图层的 PSD。',
      details: [
        '看到已保存的提示后再离开页面。',
        '从无限画布来的图片可以直接替换原节点结果。',
        'PSD 里的文字和调整效果会转成像素。',
      ],
    },
  ],
  tips: [
    '先完成裁剪再做 AI 编辑，发送的画面更准确，也更容易匹配支持的比例。',
    '大面积改动交给 AI，边缘和文字的小问题用手动工具收尾。',
  ],
  relatedTopicIds: ['library-results', 'infinite-canvas', 'settings-update'],
};
