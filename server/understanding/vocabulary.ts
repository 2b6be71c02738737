import type { SceneName } from '../render/scenes.ts';

/** Words by what they stand for. All others are things: the names, parts and properties of products. */
const words = {
  model: '一家三口 白领 上班族 模特 真人 人物 人像 美女 帅哥 主播 手模',
  person:
    '人 女孩 男孩 女孩子 男孩子 女生 男生 女人 男人 女士 男士 女性 男性 姑娘 小伙 小伙子 妈妈 爸爸 宝宝 婴儿 小孩 孩子 儿童 小朋友 学生 老人 情侣 夫妻 家人 朋友 顾客',
  hand: '手 手里 手中 手上 手心 手掌 手指 双手 单手 人手',
  animal:
    '猫 猫咪 小猫 小猫咪 狗 小狗 狗狗 柯基 金毛 鸟 小鸟 鸽子 兔 兔子 小兔 小兔子 蝴蝶 蜜蜂 鱼 金鱼 小鱼 海豚 马 鹿 小鹿 熊 小熊 熊猫 动物 小动物 宠物',
  /** Places of which there is no set. */
  elsewhere:
    '倒影 镜面 路上 旅途 空中 半空中 半空 海底 深海 水下 水中 沙漠 雪山 雪地 雪景 冰川 草原 高山 山顶 山谷 山坡 山脚 山上 火山 悬崖 湖边 河边 溪边 瀑布 泳池 星空 银河 太空 宇宙 月球 火星 天空 云端 街 街头 街道 马路 城市 都市 商场 超市 机场 车站 地铁 教室 学校 健身房 篮球场 操场 浴室 卫生间 洗手间 洗手台 舞台 车内 车里 车上 汽车里 汽车内 飞机上 船上 工厂 仓库 寺庙 古镇 竹林 稻田 城堡',
  ground: '背景 背景色 背景墙 底色 底 墙 墙面 墙壁 台面 桌面 地面 场景 环境 布景',
  light:
    '光 光线 光影 灯光 打光 布光 影子 阴影 投影 叶影 树影 窗影 色调 影调 色温 光照 高光 轮廓光 逆光 侧逆光 侧光 暖光 冷光 柔光 顶光 阳光 日光 自然光 晨光 烛光 月光 夕阳 黄昏 暖阳 清晨 早晨 午后 傍晚 日落 日出 夜晚 晚上 夜里 夜间 深夜 暖 冷 暖色 冷色 暖调 冷调 暖色调 冷色调 亮 明亮 亮度 暗 昏暗 暗调 曝光 白平衡',
  /** How large the product is to be, and where. */
  frame: '放大 缩小 大一点 小一点 大一些 小一些 大点 小点 占满 铺满 满屏 移到 靠左 靠右 拉远 拉近 近景 远景 特写 居中',
  look: '横版 竖版 横图 竖图 感觉 装饰 画面 图片 照片 图 构图 主体 视觉 风格 风 感 氛围 气氛 质感 材质 纹理 细节 层次 留白 空白 空间 比例 标识 文字 文案 字 字体 字号 水印 排版 中间 中央 中心 左侧 右侧 左边 右边 左下角 右下角 左上角 右上角 上方 下方 虚化 景深 前景 滤镜 意境 画质 外观 外形 主图 封面 详情页 海报 版面 陈列 道具 主题 质地 焦点 效果 元素 比例 品牌 标志 清晰度 外形 配色 搭配 形状 结构 轮廓 边缘 反光 反射',
  /** Techniques in which nothing here is drawn. */
  technique: '黑白 漫画 动漫 卡通 插画 油画 水彩 水彩画 素描 水墨 水墨画 国画 像素 简笔画 手绘 二次元 剪纸 浮世绘',
  /** Sides that a photo doesn't show. */
  view: '平铺 倒放 从上往下 从下往上 俯视 俯拍 俯瞰 俯视图 仰视 仰拍 背面 背部 侧面 反面 内部 内部结构 剖面 剖面图 爆炸图 透视图',
  angle: '角度 视角 机位 方向',
  manner:
    'ins INS 商务 森系 工业 侘寂 轻奢 港风 多巴胺 电影 杂志 小红书 淘宝 亚马逊 哑光 亚光 亮光 亮面 磨砂 珠光 雾面 偏 上档次 柔和 温馨 温暖 干净 整洁 简洁 简单 清爽 清新 清晰 高级 高端 大气 好看 漂亮 美观 真实 自然 高清 精致 时尚 复古 优雅 浪漫 治愈 梦幻 唯美 文艺 日系 韩系 法式 中式 新中式 欧式 北欧 国潮 国风 中国风 完整 统一 协调 渐变 单色 素色 同色系 低饱和 浅色 深色 亮色 暗色 彩色 模糊 饱满 丰富 更好 更好看 更 更加 一点 一些 点 些 稍微 整体 有 是 用 要 做 做得 看起来 看上去 很 很贵 亲 谢谢 麻烦 辛苦 系 色系 时 时分 拍摄 拍 实拍 取景 洒落 洒 洒进来 照进来 照射 打 打在 落在 照在 夏天 冬天 春天 秋天 夏日 冬日 春日 秋日 夏季 冬季 春季 秋季 和 与 或 脚下 世界 生活 家居 新增 电商',
  ware: '颜色 拼图 手拿包 手提包 抱枕 杯 杯子 瓶 瓶子 壶 罐 罐子 盒 盒子 箱 箱子 包 包包 灯 花瓶 碗 盘 盘子 锅 鞋 鞋子 衣服 裙子 裤子 帽子 耳机 音箱 手机 手表 项链 戒指 蜡烛 香薰 香水 口红 玩具 产品 商品 宝贝 物品',
  part: '盖 盖子 杯盖 瓶盖 壶盖 提手 把手 手柄 杯柄 柄 提环 包带 肩带 带子 表带 鞋带 扣 扣子 锁扣 拉链 纽扣 按钮 按键 旋钮 底座 底部 杯底 瓶底 杯口 瓶口 瓶嘴 壶嘴 喷头 泵头 滴管 灯罩 灯杆 灯座 耳罩 耳垫 头梁 标签 包装 包装盒 商标 流苏 链条 五金 轮子 镜片 镜框 鞋底 鞋跟 袖子 领口 口袋 吊牌 贴纸 内胆 吸管 烛芯 电线 绳子 网罩 缝线 边框 外壳 屏幕 扶手 脚垫',
  stuff:
    '水 热水 冷水 清水 开水 茶 咖啡 牛奶 果汁 饮料 酒 红酒 液体 热气 蒸汽 烟 烟雾 火 火焰 气泡 水花 水珠 水滴 冰块 花瓣 雪花 橙子 柠檬 水果 鲜花 树叶 落叶 羽毛 彩带 粒子 花朵',
  /** Names of sales and presents, which are festive too. */
  sale: '双十一 双十二 大促 促销 活动 年货节 礼盒 礼物 特惠 开业',
  count:
    '个 只 位 名 朵 片 束 颗 滴 本 一束花 一朵花 一瓶花 一个 一只 一位 一名 一朵 一片 一束 一条 一本 一本书 一杯 一颗 一盘 一块 一群 一对 一堆 一把 一支 一枝',
  many: '几 两 三 四 五 六 几个 几只 几片 几朵 几颗 两个 两只 两位 两朵 两片 两瓶 三个 三只 四个 五个 六个',
  /** Products themselves, and places only for what stands on them. */
  furniture: '桌 桌子 化妆台 梳妆台 餐桌 书桌 书架 柜子 架子 茶几 床头柜 床 沙发 椅子 凳子 窗台',
  at: '在 放 放在 放到 放进 摆 摆在 置于 位于 站在 立在 靠在 躺在 搭在 挂在',
  side: '表面 上 里 内 旁 旁边 边 边上 下面 前 前面 后面 身边 中 周围 四周 里面 上面',
  change:
    '换 改 变 染 换成 换为 换上 换个 改成 改为 弄成 P成 p成 修成 变成 变为 染成 涂成 刷成 喷成 做成 替换成 替换为 更换成 更换为 调成',
  add: '加上 放上 摆上 撒上 铺上 配上 点缀 加点 加些 出现',
  /** What follows may also be an ingredient. */
  contain: '加 加入 添加 增加 多加',
  remove: '去掉 删除 删掉 删去 移除 拿掉 擦除 清除 抹掉 抠掉 遮掉',
  act: '有水珠 有水滴 有热气 装满 盛满 倒着 水花四溅 喝水 发光 倒入 倒进 倒出 倒满 倒上 注入 打开 掀开 拆开 关上 合上 点燃 点亮 切开 举起 拿起 拿出 取出 按下 喷出 冒出 冒着 冒 升起 燃烧 飘落 飘起 飘浮 漂浮 悬浮 飞 飞过 飞舞 落下 掉落 溅起 飞溅 走 走过 走来 走路 跑 跑步 跑过 跳 跳舞 转身 挥手 喝 吃 玩 玩耍 笑 微笑 坐 站 躺 趴 睡觉 蹲',
  hold: '拿 握 捧 抱 举 端 托 手拿 手捧 手握 戴 佩戴 试戴 穿 试穿',
  going: '着 起来 过来 过去',
  show: '突出 强调 展示 展现 体现 表现 呈现 保留 保持 拍出 露出 显示 看到 参考 重点',
  never:
    '无文字 无字 无水印 无人物 不要 不用 不能 不可 不得 不出现 不新增 不加 不带 没有 避免 别 别加 请勿 勿 不需要 减少',
  able: '也有 也不 可 可以 能 都能 也能 就能 不 即 就 免 一键 一秒 自动 轻松 方便 随时 快速 支持 易 便于 轻轻 都 爱 最 也 必备',
  for: '适合 适用 适用于 适配 送 送给 专为 专用 为 用于',
  let: '给 把 将 让 请 帮 帮我 请把 请将 想要 希望 使 我要 正在 从',
  of: '的',
} as const;

export type Kind = keyof typeof words | 'place' | 'colour' | 'thing';

/** Places that a set shows. */
const places: Partial<Record<SceneName, string>> = {
  white: '去背景 抠图 白底 白底图 纯白底',
  night: '霓虹 霓虹灯 科技 科技感 炫酷 酷炫 赛博 赛博朋克 夜店 酒吧 夜景',
  festive: '节日 新年 春节 圣诞 圣诞节 喜庆 元旦 过年 年会',
  beach: '海边 海滩 海面 海岛 大海 沙滩',
  garden:
    '户外 自然环境 花园 草地 草坪 森林 树林 树下 露营 露营地 植物 绿植 绿叶 阳台 野餐 公园 庭院 院子 田园 郊外 大自然',
  wood: '木色 浅木色 原木色 木桌 木台 木板 木纹 木质 木头 原木 木 窗 窗边 窗前 厨房 客厅 卧室 书房 餐厅 咖啡馆 咖啡厅 咖啡店 办公室 家 家里 家中 室内 房间 床头 茶室',
  podium: '高级感 展台 石台 大理石 圆台 石头 岩石 石材 台子 莫兰迪 马卡龙 几何 棕榈',
  studio: '影棚 摄影棚 纯色 无缝 极简 简约',
};
export const sceneOf = new Map(
  Object.entries(places).flatMap(([scene, names]) => names.split(' ').map((name) => [name, scene as SceneName])),
);

export const kindOf = new Map<string, Kind>([
  ...[...sceneOf.keys()].map((name) => [name, 'place'] as const),
  ...Object.entries(words).flatMap(([kind, list]) => list.split(' ').map((word) => [word, kind as Kind] as const)),
]);
for (const name of words.sale.split(' ')) sceneOf.set(name, 'festive');

/** Verbs that the dictionary of `Intl.Segmenter` runs together with what follows, as in 换|成木|桌. */
export const verbs = new RegExp(
  `(${[words.change, words.at, words.add]
    .join(' ')
    .split(' ')
    .filter((word) => word.length > 1)
    .toSorted((one, other) => other.length - one.length)
    .join('|')})`,
);

/** How names of whole products end; what else is named may be a part of one. */
export const wholes =
  /[杯瓶壶罐盒箱包灯碗盘锅盆桶篮鞋靴衣裙裤帽袜巾伞车机椅桌柜床枕被毯笔本书刀勺筷梳刷表琴球拍竿棋牌镜身款版]$/;
