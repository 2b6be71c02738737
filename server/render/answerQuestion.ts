/*
 * Answers questions about product pictures from a fixed table of advice, picked by the words in
 * the text. A separate test tells wishes for a prompt from such questions.
 */
import { Refusal } from './Refusal.ts';

/**
 * The order counts: earlier entries win when more than three match, and the last one doubles as
 * general advice, so it has to stay last.
 */
const advice: [subject: RegExp, answer: string][] = [
  [
    /背景|场景|道具|布景|台面/,
    '背景选与商品同色系的低饱和色，比商品浅一到两级；道具不超过三件，都要与使用场景有关，并且比商品暗、比商品虚。要上架的主图用纯白背景。',
  ],
  [
    /光|影|亮|暗|曝光|反射/,
    '用一盏大面积柔光从左前上方照下来，另一侧放白色反光板补亮暗部；金属和玻璃让光源再大一些、离得再近一些，高光会更干净。底部保留一道很淡的接触阴影，商品才不会飘。',
  ],
  [
    /构图|角度|机位|位置|居中|留白|比例/,
    '让商品占画面六到七成，机位略高于商品，拍斜侧面，最能看出体积；只留一个视觉重点，要放文字的一侧留出三分之一的空白。',
  ],
  [
    /标题|文案|卖点|文字|口号|广告语/,
    '标题控制在十个字以内，先说买家最关心的一个好处；副标题用一个能证实的事实来支持它，例如材质、容量或保温时间。没有依据的功效和“第一”“最”一类说法不要写。',
  ],
  [
    /颜色|配色|色调|色彩/,
    '全图只用一个强调色，最好从商品上取；其余用米白、浅灰或深灰。冷色商品配浅灰或淡蓝，暖色商品配米色或浅木色。',
  ],
  [
    /视频|镜头|运镜|短片/,
    '一段视频只用一个主要运镜：先看全貌，再慢慢推近到一处细节，最后停在完整的商品上。五到八秒足够。',
  ],
  [
    /主图|详情页|长图|海报|点击|图片|照片|拍|修图|商品图|这张图/,
    '先确定唯一的视觉重点，让商品占画面六到七成；背景干净，光从侧前方来，底部留一点阴影；主图只讲一件事，细节、尺寸和卖点放到后面的图里。',
  ],
];

const question = /[?？]|什么|如何|怎么|怎样|为何|为什么|哪|吗|几|多少|谁|等于|是否|能不能|分析|解释|建议|评价/;
/**
 * Looks at the start of the text alone. 写一首诗 is a task and no prompt, while 写一段提示词 passes because
 * promptWords finds 提示词 in it.
 */
const task = /^(?:请|麻烦)?(?:帮我|给我|替我|帮忙)?(?:写|翻译|计算|算|讲|编|介绍|告诉|总结|推荐|列|起)/;
const promptWords = /提示词|描述|画面|图|照片|风格|prompt/i;

/** Whether somebody wants a prompt for a picture, not an answer. */
export const asksForPrompt = (text: string): boolean =>
  text.trim() !== '' && !question.test(text) && (!task.test(text.trim()) || promptWords.test(text));

/** Advice on what the question is about, after what is `seen` in its picture. */
export function answerQuestion(text: string, seen?: string): string {
  const answers = advice.filter(([subject]) => subject.test(text)).map(([, answer]) => answer);
  // A described picture without any text gets the general advice; text on no known subject is
  // refused even with a picture.
  if (answers.length === 0 && (text.trim() || !seen)) {
    throw new Refusal('当前问答模型只懂商品的拍摄、布光、构图、配色和文案，回答不了这个问题，本次不会扣费。');
  }
  return [seen, ...(answers.length > 0 ? answers.slice(0, 3) : [advice.at(-1)![1]])].filter(Boolean).join('\n');
}
