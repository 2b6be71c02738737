const painting =
  /[字图]|背景|底色|画面|文案|标题|卖点|标语|广告语|按钮|logo|尺寸|参数|信息|内容|颜色|[去删]掉|^加[个上]|风格|感觉|效果|细节|质感|色调|光线|角度|镜头|突出|展示|拍|放[在大左右上下中]|[换改]成|排版|[横竖]排|留白|生成|浏览|区域|格式|边框|版本|还原|划掉|氛围|[左右]边|[上下]面|居中/i;
const talk =
  /[我你您]|[帮请]|[一再]?[点些]儿?的?$|一[点些]|不[要用写]|别|就[行好够一]|^(?:然后|还有|真的)$|随便|看着|谢|麻烦|好看|醒目|大气|可以(?:吗|了|的)?$|也行|[吧吗呢哈哦呀]$|那种|之类|什么的|最好|预算|成本|左右$|客户|卖给|内要|急|(?<![可能通实耐])用$|要.*[的些]/;

/** Whether somebody speaks to whoever makes the picture; such words are never printed. */
export const isRemark = (text: string): boolean => painting.test(text) || talk.test(text);
