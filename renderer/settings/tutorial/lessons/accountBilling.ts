/*
 * Holds the chapter on accounts, points and payment as plain data, which the components of the
 * manual render.
 */
import type { TutorialTopic } from '../TutorialTopic.ts';

/**
 * The five steps are numbered by their order here, from the identity of the account to a payment
 * that arrives late. With no media, the picture section is left out altogether. The button appears
 * because destination and actionLabel are both given. Other chapters link here by the id, so it
 * must change there too, and the ids under relatedTopicIds must in turn belong to existing
 * chapters.
 */
export const accountBilling: TutorialTopic = {
  id: 'account-billing',
  group: '开始使用',
  navLabel: '账号与积分',
  eyebrow: '账户安全与计费',
  title: '理解账号、积分、套餐与支付状态',
  summary: '弄清账号编号、可用与预留积分、月卡和永久积分的区别，付款后也知道去哪里核对。',
  duration: '约 5 分钟',
  icon: 'wallet',
  destination: 'personal',
  actionLabel: '前往个人中心',
  highlights: ['唯一账号 ID', '预留与结算', '月卡积分', '订单状态'],
  media: [],
  steps: [
    {
      id: 'account-identity',
      title: '认准唯一的账号 ID',
      body: '每个账号都有一个不会改变的账号 ID，显示在侧边栏账号卡片和个性化设置里。名称和头像可以随时修改，充值、反馈和找回问题都以账号 ID 为准。',
      details: [
        '登录时可以输入账号 ID，也可以输入账号名。',
        '0.7.0 更新了登录方式，从更早版本升级后需要重新登录一次。',
      ],
    },
    {
      id: 'account-points',
      title: '看懂三种积分数字',
      body: '“剩余”是现在可以使用的积分；“已预留”是正在生成的任务暂时占用的部分；“已用”是已经完成结算的积分。任务结束后，多预留的部分会自动退回。',
      details: ['图片按张结算，视频按实际用量结算。', '余额变化稍有延迟时，点个人中心的刷新。'],
    },
    {
      id: 'account-plans',
      title: '区分月卡积分与永久积分',
      body: '月卡积分有有效期，系统会按最早到期的顺序优先使用；单笔充值得到的是永久积分。到期前续购月卡，有效期会顺延，没用完的余额继续保留。',
      details: ['月卡到期时间显示在侧边栏和充值页。', '所有积分都可以用于任意图片和视频模型。'],
    },
    {
      id: 'account-recharge',
      title: '只在应用内付款',
      body: '从侧边栏的“充值”进入，选择套餐后再选微信支付或支付宝。请只扫描应用内显示的付款码，不要向任何私人账号转账，也不要把付款码转发给别人。',
      details: ['付款码有时限，过期后重新获取即可。', '金额和到账积分以订单显示的为准。'],
    },
    {
      id: 'account-reconcile',
      title: '到账延迟时先查订单',
      body: '付款成功但积分没有变化时，不要再付一次。打开充值页的“充值记录”，查看订单状态；订单为已支付而余额未更新时，刷新页面或稍后再看。',
      details: ['保留支付订单号，它比截图更容易核对。', '仍未到账时，把订单号和付款时间写进反馈。'],
    },
  ],
  tips: [
    '大批量生成前先看一眼剩余积分，避免队列后面的项目因为余额不足而失败。',
    '每一笔增减都能在个人中心的积分流水里找到，对账时以流水为准。',
  ],
  relatedTopicIds: ['generation-queues', 'personal-center', 'settings-update'],
};
