/**
 * What a good picture of each kind shows: its composition, and its light and finish. Of the templates' kinds no place,
 * which changes from picture to picture.
 */
const imageGoals: Record<string, [composition: string, light: string]> = {
  白底主图: ['纯白无缝背景，商品居中且完整，占画面约七成', '略带四十五度的主视角，柔和漫射光，底部保留轻微接触阴影'],
  场景图: ['真实的生活场景，前景虚化、中景商品、背景柔光分出三层纵深', '侧逆光，道具不超过三件'],
  卖点图: ['左侧大幅主视觉，右侧三个圆角细节窗，阅读路径自上而下', '低饱和同色系衬底，主标题四至十字，副标题一行'],
  细节图: ['一处关键特写占半幅，另配两到三张微距，展示材质、接缝与工艺', '浅景深，高光沿边缘流动'],
  尺寸参数图: ['正面主视图配高度线与宽度线，另有参数卡片和结构特写', '素净背景，线条纤细统一，底部注明以实物为准'],
  功能解析图: ['主视图居中，细引线连到两到四个功能特写，每处配二至六字标签', '浅色分区，只用一种强调色'],
  多角度展示图: ['四十五度主视图占半幅，正面、侧面与结构细节错落排布', '各视角光线、色温与阴影一致'],
  人物使用图: ['自然的使用瞬间，手部动作与商品接触清楚，视线指向商品', '自然柔光，背景虚化，肤色真实'],
  对比图: ['左右两栏等比例呈现，视角相近，下方三张横向细节作证据', '两侧光线一致，只在关键差异处使用强调色'],
  促销海报图: ['商品立在画面中央，背景有层次，上方留出稳定文案区', '主光加轮廓光，主标题醒目，行动按钮清楚'],
  商品详情页长图: [
    '自上而下依次为主视觉、核心价值、使用场景、细节佐证与品牌收尾',
    '通栏大图与图文并排交替，每屏只讲一件事',
  ],
  自定义: ['干净的莫兰迪色展台，商品为唯一视觉中心，四周留白均匀', '柔和侧光，同色系低饱和背景，叶影落在墙面'],
};

export const imageGoalNames = Object.keys(imageGoals);

/** The sentence that a prompt has for a goal, or for a free one. */
export const describeGoal = (name: string): string => `${(imageGoals[name] ?? imageGoals['自定义']!).join('；')}。`;

/** What every prompt for a picture asks for; no wish of the user's. */
export const promptRules = [
  '严格保持商品的外形、比例、颜色、标识与包装文字，材质细节清晰，高光受控。',
  '画面干净，无水印、无多余商品、无乱码文字。',
] as const;

const shotEnd = '的电商商拍图。';
/** Begins a prompt with the product: as the user calls it, and as its photo looks. */
export const nameShot = (name: string, look = ''): string =>
  `${look}${look && name ? '的' : ''}${name || '商品'}${shotEnd}`;

/** Leaves of that sentence what the user calls the product. */
export const readShotName = (sentence: string): string =>
  sentence.endsWith(shotEnd)
    ? sentence.slice(0, -shotEnd.length).replace(/^.{1,3}色(?:竖长|横向)?的|^.*商品$/, '') + '。'
    : sentence;

const videoGoals: Record<string, string> = {
  稳定展示: '镜头几乎不动，只有极轻微的推进，高光沿轮廓缓慢滑过',
  镜头推进: '镜头沿单一轴线缓慢推进，由整体过渡到标识与材质',
  环绕运镜: '镜头以小弧度平稳环绕，反光与背景视差同步变化',
  旋转展示: '商品在展台上匀速旋转约四分之一圈，镜头保持不动',
  细节特写: '微距沿表面轻移，焦点由前景纹理平滑转到关键结构',
  场景氛围: '商品保持静止，窗光与叶影在背景中缓缓移动',
  人物使用: '一只手自然地拿起并使用商品，动作连贯，接触真实',
  功能演示: '镜头固定，完整呈现一次操作，焦点落在起作用的部位',
  开箱陈列: '包装平稳开启，商品被取出并放到画面中央',
  品牌广告: '低角度缓慢推进，轮廓光由暗转亮，最后点亮标识',
  电商短片: '先给整体，再移向一处细节，最后回到完整主视图',
  自定义: '镜头保持稳定，轻微推进，光影随时间自然变化',
};

/** Every prompt for a film begins and ends so. */
export const filmStart = '以首帧画面开场，';
export const filmRules = [
  '光线柔和，阴影与反光随镜头连续变化；',
  '结尾减速，停在清晰完整的商品主画面，不出现闪烁、形变、文字乱码或水印。',
] as const;

export const describeVideoGoal = (name: string): string => `${videoGoals[name] ?? videoGoals['自定义']!}。`;

export const toSentences = (text: string): string[] => text.split(/(?<=[。；\n])/);
