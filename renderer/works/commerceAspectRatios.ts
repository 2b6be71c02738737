/**
 * Holds one table of aspect ratios with their display texts, and derives from it the plain list of
 * ratios and the test for membership. An entry added to the table therefore reaches all three, and
 * its place there is its place in the list.
 */
interface CommerceAspectRatio {
  ratio: string;
  title: string;
  usage: string;
  badge?: string;
}

/** The ratios that shops ask for, in the order in which they are always shown. */
export const commerceAspectRatios: readonly CommerceAspectRatio[] = [
  { ratio: '1:1', title: '电商主图', usage: '淘宝、京东、拼多多商品封面', badge: '推荐' },
  { ratio: '4:5', title: '商品卡片', usage: '移动端商城列表与信息流' },
  { ratio: '5:4', title: '横版商品图', usage: '商品陈列与横向详情模块' },
  { ratio: '2:3', title: '竖版商品图', usage: '商品相册与移动端详情单图' },
  { ratio: '3:2', title: '横版场景图', usage: '场景展示与详情页横向模块' },
  { ratio: '3:4', title: '竖版海报', usage: '商品海报与移动端详情页' },
  { ratio: '4:3', title: '横版展示', usage: '传统横幅与商品展示图' },
  { ratio: '9:16', title: '竖版长图', usage: '移动端单屏详情与竖版海报' },
  { ratio: '16:9', title: '店铺横幅', usage: '首页 Banner 与宽幅广告位' },
  { ratio: '21:9', title: '超宽横幅', usage: '大屏首图与超宽 Banner' },
  { ratio: '1:4', title: '超长详情图', usage: '纵向商品详情与长幅创意图' },
  { ratio: '4:1', title: '超宽条幅', usage: '店铺条幅与横向活动广告' },
];

export const imageAspectRatioOptions: readonly string[] = commerceAspectRatios.map(({ ratio }) => ratio);

/**
 * Compares the text, not the proportion: 1:1 is known, 2:2 is not.
 */
export const isCommerceRatio = (ratio: string): boolean => imageAspectRatioOptions.includes(ratio);
