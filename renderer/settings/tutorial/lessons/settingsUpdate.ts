/*
 * Explains the app's settings as static manual text, from generation defaults and reminders
 * through canvas, notifications and storage to updates and help. The limits it quotes are typed
 * into the sentences and not read from the settings code, so they stay true only if they are
 * edited along with it.
 */
import type { TutorialTopic } from '../TutorialTopic.ts';

/**
 * One step has the same id as the topic, settings-update. The lookup in getTutorialTopic compares
 * topic ids only, so the step can't be returned by mistake. The media id is settings-updates-help,
 * with a plural, and has to stay spelt like its key in tutorialMediaById. The numbers to keep in
 * step are 5 to 300 seconds for autosave and 1 to 100 GB for the cache.
 */
export const settingsUpdate: TutorialTopic = {
  id: 'settings-update',
  group: '作品管理',
  navLabel: '设置与更新',
  eyebrow: '偏好、存储与维护',
  title: '把生成、画布、通知和更新调成自己的工作方式',
  summary: '花几分钟设好默认参数、提醒、保存间隔和缓存上限，之后每天都能少点几次。',
  duration: '约 9 分钟',
  icon: 'settings',
  destination: 'settings',
  actionLabel: '打开设置',
  highlights: ['启动默认值', '生成保护', '缓存上限', '版本更新'],
  media: [
    {
      id: 'settings-updates-help',
      src: './assets/tutorial/settings-updates-help.webp',
      alt: '设置页的更新与帮助，包含客户端更新、更新偏好和更新公告',
      caption: '更新与帮助：检查新版本、阅读公告，也能从这里打开教程和反馈。',
    },
  ],
  steps: [
    {
      id: 'settings-generation',
      title: '设置生成与导出默认值',
      body: '选择常用的模型、比例、质量和张数，它们会在下次启动时生效，不会改动当前工作台。导出格式、目录和命名规则改完立即生效。',
      details: ['模型不支持的比例会显示为浅灰色。', '自动导出默认关闭，需要时再打开。'],
    },
    {
      id: 'settings-protection',
      title: '打开生成保护',
      body: '生成前确认可以避免误点；低余额提醒会在积分低于你设定的数值时通知一次；连续生成保护会在短时间内提交很多次后提醒你休息。',
      details: ['三项提醒可以分别开关。', '提醒不会中断正在进行的任务。'],
    },
    {
      id: 'settings-canvas',
      title: '调整画布保存与恢复',
      body: '设置自动保存的间隔，并决定是否恢复上次打开的项目和视图。模板、网格和并行数量等默认值只用于之后新建的项目。',
      details: ['自动保存间隔可以设为 5 到 300 秒。', '栏宽变乱时，用“重置布局”恢复，不影响内容。'],
    },
    {
      id: 'settings-notification',
      title: '选择需要的通知',
      body: '图片、视频、画布队列和导出都可以单独开关通知。窗口在前台时显示应用内提示，最小化或切到其他程序后才由 Windows 通知。',
      details: ['共用电脑时，可以关闭通知里的文件位置。', '同一个任务只会提醒一次。'],
    },
    {
      id: 'settings-storage',
      title: '管理存储和云缓存',
      body: '在“存储”里查看应用数据目录和导出目录，并设置云缓存上限。清理只移除可以重新得到的临时文件和超出上限的旧缓存，不会删除作品。',
      details: ['缓存上限可以设为 1 到 100 GB。', '调低上限之后，点“按上限整理缓存”才会立即整理。'],
    },
    {
      id: 'settings-update',
      title: '检查并安装更新',
      body: '在“更新与帮助”里检查新版本。下载和安装都需要你点击确认，不会静默进行；有任务正在生成时，会等任务结束后再允许安装。',
      details: ['安装前保存正在编辑的画布。', '更新公告里写着每个版本的变化。', '便携版需要从官网下载新的版本。'],
    },
    {
      id: 'settings-help',
      title: '查找教程或提交反馈',
      body: '遇到问题先在教程里搜索关键词，再看常见问题。仍未解决时，从“意见反馈”写下操作步骤和时间，愿意的话留下联系方式。',
      details: ['不要在反馈里填写密码或付款码。', '联系邮箱点一下就能复制。'],
    },
  ],
  tips: [
    '每次只改一两项设置，用上半天，再决定要不要继续调整。',
    '恢复默认值只影响当前这一页，作品、项目和导出的文件都不会变化。',
  ],
  relatedTopicIds: ['install-security', 'generation-queues', 'personal-center'],
};
