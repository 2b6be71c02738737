/*
 * Holds the infinite canvas chapter of the manual as plain data, with no logic of its own.
 * tutorialTopics gives it a place in the running order, groupTutorialTopics files it under its
 * group, and the search looks through its serialised text. The seven steps go the way a user
 * works: build a flow, connect and tidy it, choose candidates, run it, watch the board, then stop
 * or recover.
 */
import type { TutorialTopic } from '../TutorialTopic.ts';

/**
 * The group has to be one listed in tutorialGroupOrder, or the chapter drops out of the grouped
 * list. The media id is a key of tutorialMediaById, and the destination leads to the gallery page
 * in its infinite canvas view. The 11 in the caption matches the largest template of the first
 * step (5, 9 or 11 image nodes), so the two numbers change together.
 */
export const infiniteCanvas: TutorialTopic = {
  id: 'infinite-canvas',
  group: 'AI 创作',
  navLabel: '无限画布',
  eyebrow: '可复用生产工作流',
  title: '搭建多商品、多节点的电商内容流水线',
  summary: '把图片队列、生图、文本和视频节点连成流程，换一批商品就能再跑一遍。',
  duration: '约 18 分钟',
  icon: 'workflow',
  destination: 'infiniteCanvas',
  actionLabel: '打开无限画布',
  highlights: ['模板起步', '节点连线', '并行运行', '生产看板'],
  media: [
    {
      id: 'infinite-canvas-workflow',
      src: './assets/tutorial/infinite-canvas-workflow.webp',
      alt: '无限画布中的完整营销模板，图片队列连接多个生图节点和结果汇总',
      caption: '完整营销模板：一张商品图同时生成 11 类电商素材。',
    },
  ],
  steps: [
    {
      id: 'infinite-create',
      title: '从模板或空白开始',
      body: '第一次使用时，在空白画布中间选择“快速上架”“详情增强”或“完整营销”模板，会得到已经连好的 5、9 或 11 个生图节点；熟悉之后再从空白画布自由搭建。',
      details: ['套用模板不会清除画布上已有的内容。', '把图片拖到画布上，会自动建立图片队列。'],
    },
    {
      id: 'infinite-connect',
      title: '连接端口',
      body: '先点击一个节点右侧的端口，再点击另一个节点左侧的端口，数据就会沿着连线向后传递。端口按图片、文本和视频区分，不能连接的端口会变淡。',
      details: ['一个图片队列可以同时连接多个生图节点。', '文本节点的结果可以作为后面节点的提示词。'],
    },
    {
      id: 'infinite-organize',
      title: '组合、折叠与整理',
      body: '节点变多后，把同一类内容选中并组合，暂时不看的组合可以折叠。点击“整理”，全部节点会按依赖关系从左到右重新排列。',
      details: [
        '按住 Ctrl 拖动可以框选多个节点。',
        '取消组合后，节点和连线保持不变。',
        '小地图能带你快速回到画布的任意位置。',
      ],
    },
    {
      id: 'infinite-candidates',
      title: '挑选候选结果',
      body: '生图节点可以保留多张候选。勾选其中一张或几张，后面的节点只会接收勾选的图片；换了选择，受影响的节点会标为待更新。',
      details: ['每件商品的选择互相独立。', '送去 AI 修图后，可以在原图和修订版之间切换。'],
    },
    {
      id: 'infinite-run',
      title: '核对费用和运行范围',
      body: '运行前在图片队列里勾选要处理的商品，再选择全部运行、从这里运行、运行到这里，或仅运行变化节点。确认窗口会列出图片、节点和预计积分。',
      details: [
        '没有先后关系的节点最多同时运行 5 个。',
        '先用一件商品试跑，再勾选整批。',
        '只改了一个节点时，用“仅运行变化节点”最省积分。',
      ],
    },
    {
      id: 'infinite-board',
      title: '用生产看板查看进度',
      body: '切换到“生产看板”，每行是一件商品，每列是一个节点。哪里在生成、哪里失败、实际扣了多少积分，都能在一张表里看到。',
      details: ['失败的商品可以在所在行直接重试。', '移除队列记录不会删除已经生成的作品。'],
    },
    {
      id: 'infinite-recover',
      title: '停止、保存与恢复',
      body: '停止后不再启动新的节点，已经提交的任务会请求取消，完成的结果照常保留。项目会自动保存，应用重新打开后可以接着检查每个节点的状态。',
      details: ['切换项目前，先确认没有未保存的更改。', '重启后先看看板，再决定从哪里继续运行。'],
    },
  ],
  tips: [
    '把调好的流程复制成新项目再换商品，原来的流程就是你的标准模板。',
    '费用高的视频节点放在流程末尾，等图片选定之后再运行。',
  ],
  relatedTopicIds: ['generation-queues', 'personal-canvas', 'library-results'],
};
