/*
 * Describes, as static data, how a finished picture goes from a first pick through close
 * inspection and comparison into the library, and from there to export or deletion. The manual's
 * topic list takes it in for display and search.
 */
import type { TutorialTopic } from '../TutorialTopic.ts';

/**
 * The destination "library" is not used as a page name: resolveTutorialDestination turns it into
 * the gallery page showing works. The four kinds of deletion in the last step are told again in
 * the FAQ entry delete-difference, so a change in that behaviour has to reach both texts.
 */
export const libraryResults: TutorialTopic = {
  id: 'library-results',
  group: '作品管理',
  navLabel: '结果与图库',
  eyebrow: '检查、筛选与交付',
  title: '从生成结果筛选到图库与导出',
  summary: '先在结果区初选，再放大和对比，把真正要用的图片收进图库并按规则导出。',
  duration: '约 7 分钟',
  icon: 'library',
  destination: 'library',
  actionLabel: '打开图库作品',
  highlights: ['放大检查', '并排对比', '个人图库', '分级删除'],
  media: [],
  steps: [
    {
      id: 'results-current',
      title: '在结果区初选',
      body: '结果区只显示这一轮生成的成片，适合快速浏览和初选，不需要的可以先隐藏，完整记录始终在个人中心的作品里。',
      details: ['把成片拖到左侧，可以直接作为下一次的商品图。', '失败的项目也会留在这里，并写明原因。'],
    },
    {
      id: 'results-preview',
      title: '放大检查细节',
      body: '点击图片打开预览，用滚轮放大，按住拖动查看各处。右侧列出尺寸、模型和当时的提示词，方便判断问题来自图片还是描述。',
      details: ['双击恢复完整画面。', '用左右箭头在同一批图片之间切换。'],
    },
    {
      id: 'results-compare',
      title: '并排对比',
      body: '在预览里加入对比图片，可以把原图、不同模型或不同提示词的成片放在一起看。先比商品是否一致，再比光线和氛围。',
      details: ['对比图片可以来自图库、作品或本机文件。', '用同样的放大比例看，差别才公平。'],
    },
    {
      id: 'results-library',
      title: '收进个人图库',
      body: '把要长期使用的图片和视频加入个人图库。图库可以调整顺序，也能从这里直接进入 AI 修图，或作为无限画布的素材。',
      details: ['移出图库不会删除历史作品。', '图库随账号同步，换一台电脑也能看到。'],
    },
    {
      id: 'results-export',
      title: '导出与命名',
      body: '单张图片可以直接导出，多张可以在作品列表里打包成 ZIP。格式、目录、命名规则和遇到同名文件时的处理方式，都按设置里的导出规则执行。',
      details: ['同名文件不会被悄悄覆盖。', '需要分层文件时，从 AI 修图导出 PSD。'],
    },
    {
      id: 'results-delete',
      title: '分清四种删除',
      body: '隐藏只清理当前结果区；移出图库只取消收藏；移入回收站之后还能恢复；永久删除会清理云端和受控的本地文件，无法找回。',
      details: ['拿不准时先移入回收站。', '已经导出到其他文件夹的副本不受影响。'],
    },
  ],
  tips: [
    '交付前在图库里把整套图片按详情页顺序排好，缺哪一张一眼就能看出来。',
    '给每件商品只保留一两张最终图，其余留在作品里备查。',
  ],
  relatedTopicIds: ['image-generation', 'personal-canvas', 'personal-center'],
};
