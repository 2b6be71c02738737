/** What is said to whoever makes the picture, by what it is about. */
const remarks = Object.values({
  picture:
    /(?:^|个)字|[字图写].?$|背景|底色|画面|海报|文案|标题|卖点|标语|广告语|按钮|logo|信息|内容|区域|格式|边框|版本|[中英]文/i,
  look: /[颜红橙黄绿蓝紫粉黑白灰]色|风格|感觉|效果|细节|质感|色调|光线|角度|镜头|氛围|排版|[横竖]排|醒目|大气/,
  place: /[左右]边|[上下]面|居中|留白|放[在大左右上下中]|左右$/,
  making: /^把|^加[个上]|[去删]掉|[换改]成|突出|重点|展示|拍|生成|浏览|还原|划掉|不[要用写]|别|最好|急|预算|成本/,
  people: /^[我你您]|[帮请]|谢|麻烦|客户|卖给|[吧吗呢哈哦呀]$|可以(?:吗|了|的)?$|也行|随便|看着|好看|^(?:然后|还有)$/,
  vague: /[点些的]儿?$|一[点些]|就[行好够一]|那种|之类|内要|(?<![可能通实耐])用$|^这/,
  fields: /尺寸|参数|^(?:活动)?(?:时间|日期|价格|原价|店名|品牌|名[字称]|产品名|地址|电话|优惠|折扣|材质|功能|成分)$/,
});

/** Whether somebody speaks to whoever makes the picture; such words are never printed. 大字优惠 may still be a title. */
export const isRemark = (text: string, isTitle = false): boolean =>
  (!isTitle && /[字图写我你您]/.test(text)) || remarks.some((remark) => remark.test(text));
