/*
 * Holds the questions and answers of the manual's FAQ as a fixed, ordered list, together with the
 * type of an entry. The order carries meaning: the entry at the top is the one shown open, and
 * entries of one category stand next to each other. The answers are plain strings; only the one on
 * updating the portable version is put together when the module loads, from the shared site
 * address. Many answers repeat rules that the lessons also state, such as what deletion, cache
 * cleaning and the recycle bin do, so a change in the app's behaviour often touches both places.
 */
import { officialSite } from '../vendorAddresses.ts';

/**
 * One question with its answer. All four fields are required, so an entry without a category or an
 * answer doesn't compile.
 */
export interface TutorialFaqEntry {
  /**
   * Unique within the list and independent of the wording, so a question can be rephrased without
   * changing its id. FAQ ids are separate from topic ids: getTutorialTopic doesn't look here.
   */
  id: string;
  /**
   * A free string and not a TutorialGroup, so the compiler won't catch a misspelling, which would
   * simply make a new category. Some names, such as "作品管理", are also topic groups, but nothing
   * here links the two.
   */
  category: string;
  /**
   * Worded as the user would ask it.
   */
  question: string;
  /**
   * Plain text without markup. Buttons and pages are named in quotes or by their labels, so
   * renaming one in the interface means searching these answers too.
   */
  answer: string;
}

/** The first one is open when the manual opens. */
export const tutorialFaqEntries: readonly TutorialFaqEntry[] = [
  {
    id: 'generation-disabled',
    category: '生成任务',
    question: '为什么不能点击生成，或者点击后没有开始？',
    answer:
      '把鼠标停在生成按钮上，会看到具体原因。常见的是还没有商品图或提示词、模型暂未开放、报价还没有返回，或者剩余积分不足。补全之后按钮会自动恢复。',
  },
  {
    id: 'model-unavailable',
    category: '生成任务',
    question: '为什么有些模型、比例或质量是灰色的？',
    answer:
      '灰色选项表示当前模型不支持，或者服务端暂未开放。换一个模型后，可选的比例和质量会随之更新；系统会尽量保留你原来的选择，无法保留时会提示。',
  },
  {
    id: 'prompt-empty',
    category: '生成任务',
    question: '为什么自定义模式要求填写提示词？',
    answer:
      '自定义模式只发送你自己写的内容，不会附加模板里的描述，所以不能为空。没有思路时，先选一个接近的模板，或使用“AI 生成提示词”得到初稿再修改。',
  },
  {
    id: 'product-fidelity',
    category: '结果质量',
    question: '生成的商品和实物不一样怎么办？',
    answer:
      '先换一张主体完整、光线均匀的原图，并在提示词开头写明外形、颜色和标签保持不变。仍有差别时换一个模型，或把最接近的一张送去 AI 修图，只修改不对的部分。',
  },
  {
    id: 'ratio-warning',
    category: '结果质量',
    question: '提示成片比例有偏差，图片还能用吗？',
    answer:
      '可以使用。这表示模型给出的尺寸与所选比例略有差别，图片没有被裁剪。需要严格尺寸时，在 AI 修图里裁剪，或在生成前先做比例适配，再重新生成。',
  },
  {
    id: 'generated-text',
    category: '结果质量',
    question: '图片里的文字或数字写错了怎么办？',
    answer:
      '模型不擅长准确书写文字。请在提示词里说明不要新增文字，保留空白位置，再到 AI 修图里用文字图层添加。价格、容量和认证信息在上架前务必人工核对。',
  },
  {
    id: 'generation-charge',
    category: '积分与支付',
    question: '失败、取消或只完成一部分的任务怎样扣积分？',
    answer:
      '提交时会先预留积分，任务结束后只按成功的结果结算，其余自动退回。取消之前已经完成的图片仍会结算。最终数字以个人中心的积分流水为准。',
  },
  {
    id: 'payment-delay',
    category: '积分与支付',
    question: '付款成功了，积分却没有到账？',
    answer:
      '请不要重复付款。先在充值页的充值记录里查看订单状态，再刷新余额；支付渠道偶尔会延迟几分钟。订单显示已支付而积分仍未增加时，把订单号写进反馈。',
  },
  {
    id: 'queue-stopped',
    category: '队列与恢复',
    question: '队列为什么停住了，不继续下一项？',
    answer:
      '失败的项目会被跳过，不会挡住后面的。草稿要点击底部的开始才会生成；正在工作台调整的项目会等你保存或退出编辑。断网或登录过期时，队列会在恢复后自动继续。',
  },
  {
    id: 'background-task',
    category: '队列与恢复',
    question: '最小化窗口后，任务还会继续吗？',
    answer:
      '会继续。已经提交的任务在云端运行，最小化或切换页面都不影响。完成后可以通过 Windows 通知提醒你；退出应用后，下次登录同一账号会接着取回结果。',
  },
  {
    id: 'restart-running',
    category: '队列与恢复',
    question: '生成过程中电脑重启或应用意外关闭，该怎么办？',
    answer:
      '重新打开应用并登录原来的账号，等待片刻让任务恢复，再查看作品和积分流水。请不要马上重新提交同样的内容，原来的任务很可能已经在云端完成。',
  },
  {
    id: 'history-empty',
    category: '作品管理',
    question: '历史作品或图库突然变空了？',
    answer:
      '先核对侧边栏里的账号 ID，作品只属于当时登录的账号；再清除筛选条件并刷新。刚换电脑时，云端作品需要一点时间同步。仍然为空时，请先不要清理应用数据目录。',
  },
  {
    id: 'workspace-difference',
    category: '作品管理',
    question: '结果区、图库、AI 修图和无限画布有什么不同？',
    answer:
      '结果区显示这一轮的成片；图库收藏长期要用的作品；AI 修图精修一张图片；无限画布把多个步骤连成流程，适合成批生产。同一张图片可以在它们之间直接使用。',
  },
  {
    id: 'delete-difference',
    category: '作品管理',
    question: '隐藏、移出图库、回收站和永久删除有什么区别？',
    answer:
      '隐藏只清理当前结果区，移出图库只取消收藏，两者都保留历史作品。移入回收站之后还能恢复；永久删除会清理云端和受控的本地文件，无法找回。',
  },
  {
    id: 'canvas-tool-draws',
    category: '个人画布',
    question: '在图片上拖动，为什么没有修掉瑕疵？',
    answer:
      '请先确认当前工具。移动工具只会移动图层，选区工具只会圈出范围；要去除瑕疵，请选择智能橡皮或仿制图章，再在瑕疵上涂抹。有选区时，只有选区内会改变。',
  },
  {
    id: 'canvas-ai-price',
    category: '个人画布',
    question: 'AI 修图什么时候会扣积分？',
    answer:
      '手动工具全部免费。使用 AI 修改时，会先显示发送的图片、要求和所需积分，点击确认后才开始。获取报价本身不扣积分；报价后画面有变化时，需要重新获取。',
  },
  {
    id: 'canvas-save-status',
    category: '个人画布',
    question: '离开修图页面之前需要手动保存吗？',
    answer:
      '通常不需要，系统会按设定的间隔自动保存。离开时如果还有未保存的修改，会询问你保存还是放弃。看到保存失败的提示时，请先留在页面重试，不要直接关闭窗口。',
  },
  {
    id: 'infinite-stale',
    category: '无限画布',
    question: '已经完成的节点为什么又显示待更新？',
    answer:
      '因为它前面的图片、提示词或参数改过，现有结果不再对应最新的输入。旧结果仍然保留，可以继续使用；需要新结果时，选择仅运行变化节点，只重新生成受影响的部分。',
  },
  {
    id: 'infinite-no-run',
    category: '无限画布',
    question: '为什么工作流不能运行？',
    answer:
      '请检查图片队列里是否勾选了商品、必要的端口是否已经连接、生图节点是否选好模型和提示词。有单个节点正在生成时，需要等它完成或先取消，才能运行整套流程。',
  },
  {
    id: 'cache-cleanup',
    category: '设置与存储',
    question: '清理缓存会删除我的作品吗？',
    answer:
      '不会。清理只移除可以重新生成的临时文件，以及超过上限而且没有被使用的云端缓存。历史作品、图库、画布项目和已经导出的文件都会保留，需要时会重新下载原图。',
  },
  {
    id: 'notifications-missing',
    category: '设置与存储',
    question: '任务在后台完成了，为什么没有系统通知？',
    answer:
      '系统通知只在窗口最小化或失去焦点时出现。请确认设置里对应的通知已经打开，再检查 Windows 的通知权限和专注模式。应用在前台时，只会显示应用内提示。',
  },
  {
    id: 'update-blocked',
    category: '安装与更新',
    question: '更新已经下载，为什么还不能安装？',
    answer:
      '有图片、视频、画布或导出任务正在进行时，安装会暂时停用，避免中断付费任务。等任务完成，并保存画布之后，回到更新与帮助，再点击重启并安装。',
  },
  {
    id: 'portable-update',
    category: '安装与更新',
    question: '便携版为什么不能在应用内更新？',
    answer: `便携版不写入系统安装信息，所以不能自动替换自己。请从 ${officialSite} 下载新的便携版，替换旧文件后直接运行，登录原来的账号即可继续使用。`,
  },
  {
    id: 'smartscreen',
    category: '安装与更新',
    question: '浏览器或 Windows 提示安装包有风险，还能安装吗？',
    answer:
      '新版本下载量较少时可能出现这种提醒。先确认文件来自官网，再核对数字签名和 SHA256；全部一致才继续安装。如果提示发现病毒，请停止安装并联系我们。',
  },
  {
    id: 'support-info',
    category: '反馈与支持',
    question: '反馈问题时需要提供哪些信息？',
    answer:
      '请写明应用版本、账号 ID、发生时间、操作步骤和提示原文；与任务有关时附上作品 ID 或订单号。不要提供密码、付款码或完整的支付信息，截图前先遮住无关内容。',
  },
];
