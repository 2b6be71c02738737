/*
 * Provides the chapter on past works, the credit ledger and the recycle bin as one static topic.
 * Its steps begin with looking things up and end with permanent deletion, so the reader meets the
 * way to restore a work before the one that can't be undone.
 */
import type { TutorialTopic } from '../TutorialTopic.ts';

/**
 * The destination "personal" is passed on unchanged as the page name. The related ids are matched
 * by nothing but their spelling against the id of a topic; getTutorialTopic answers a misspelt one
 * with the quick start chapter instead of failing.
 */
export const personalCenter: TutorialTopic = {
  id: 'personal-center',
  group: '作品管理',
  navLabel: '个人中心',
  eyebrow: '历史、流水与回收站',
  title: '管理长期作品记录和账户明细',
  summary: '在一处查看所有作品、积分去向和回收站，随时找回旧图或继续上次的创作。',
  duration: '约 8 分钟',
  icon: 'personal',
  destination: 'personal',
  actionLabel: '打开个人中心',
  highlights: ['账户概览', '作品筛选', '积分流水', '回收站恢复'],
  media: [],
  steps: [
    {
      id: 'personal-overview',
      title: '先看账户概览',
      body: '顶部依次是剩余积分、今日消耗、累计充值和作品数量。点击今日消耗可以查看当天每一笔记录，适合在批量生成之后快速核对。',
      details: ['日期按北京时间计算。', '数据没有更新时，点右上角刷新。'],
    },
    {
      id: 'personal-filter',
      title: '筛选历史作品',
      body: '按类型、模型和创建日期筛选，也可以直接搜索作品名称或 ID。列表会显示尺寸和状态，正在生成和失败的任务也能在这里找到。',
      details: ['筛选不会改变作品本身。', '向客服反馈时，作品 ID 最有用。'],
    },
    {
      id: 'personal-reuse',
      title: '重新使用历史记录',
      body: '打开一条作品，可以看到当时的提示词和参数。点“再次生成”会把它们连同原图带回图片工作台，由你检查之后再提交，不会自动扣积分。',
      details: ['提示词可以一键复制。', '旧模型已经下线时，会提示你选择其他模型。'],
    },
    {
      id: 'personal-ledger',
      title: '核对充值和积分流水',
      body: '积分流水按时间列出每次充值、消耗和退回，并注明模型和关联任务。可以按日期和类型筛选，每页 20 条。',
      details: ['流水只记最终结算，生成中预留的积分不单独列出。', '消耗分析能看出哪个模型用得最多。'],
    },
    {
      id: 'personal-trash',
      title: '从回收站恢复',
      body: '删除的作品会先进入回收站，保留图片和任务信息。选中后恢复，它会回到原来的作品列表，图库和画布里的引用也不会因此丢失。',
      details: ['整个任务和单张图片都可以恢复。', '恢复作品不会消耗积分。'],
    },
    {
      id: 'personal-purge',
      title: '谨慎永久删除',
      body: '永久删除会同时清理云端文件、图库与画布引用，以及应用保存的本地文件，之后无法找回。确认前先看清数量和作品名称。',
      details: ['网络中断导致没有删完时，可以重试。', '另外导出的文件需要自己在文件夹里删除。'],
    },
  ],
  tips: ['每周花几分钟清理明显不用的作品，搜索和同步都会更快。', '批量删除之前先批量导出 ZIP，留一份自己的备份。'],
  relatedTopicIds: ['account-billing', 'library-results', 'settings-update'],
};
