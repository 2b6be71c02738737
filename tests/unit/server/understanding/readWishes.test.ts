import { expect, test } from 'vitest';
import { readMeasures } from '../../../../server/understanding/readMeasures.ts';
import { readWishes } from '../../../../server/understanding/readWishes.ts';
import { imagePromptPreferenceChips } from '../../../../renderer/workspaces/prompt-assistant/promptPreferences.ts';

const subjectsOf = (wishes: string): string[] => readWishes(wishes).map(({ about }) => about);

test.each([
  '猫爪杯 婴儿车 自行车 水彩笔 雪地靴 手持风扇 手拿包 汽车坐垫 沙滩裤 泳池玩具 星空投影灯 真人同款假发 抱枕 街舞鞋 喝水杯',
  '内部304不锈钢 316不锈钢 活动价99元 全场包邮 可拆开清洗 倒置不漏水 宝宝爱吃 添加玻尿酸 加厚底部 燃烧时间长 两个口袋',
])('takes names and selling points for no wish: %s', (names) => {
  for (const name of names.split(' ')) expect([name, ...subjectsOf(name)]).toEqual([name, 'product']);
});

test.each([
  ['guest', ['一个女孩拿着杯子', '旁边有一只小猫', '让模特佩戴', '加几片花瓣', '手里拿着的杯子，背景里有一只猫咪']],
  ['action', ['用手拿着', '倒入热水', '把盖子打开', '冒着热气', '换成玻璃材质的']],
  ['removal', ['去掉标签', '把商标去掉']],
  [
    'place',
    [
      '冬天雪山脚下',
      '星空背景',
      '放在厨房的木桌上',
      '放在大理石台面上',
      '放在瑜伽垫上',
      '背景用牛皮纸',
      '夏天海边沙滩',
      '背景换成大理石台面',
      '去掉背景',
    ],
  ],
  ['ground', ['粉色背景', '背景换成浅蓝色', '整体偏粉色系', '蓝色的背景', '背景用喜庆的红色', '底色换成奶白色']],
  ['light', ['从右边打暖光', '冷色调', '加上柔和的光影']],
  ['view', ['俯视角度', '换个角度', '展示背面']],
  ['technique', ['卡通风格', '油画效果']],
  ['look', ['换成更温馨的氛围', '突出磨砂金属材质', '让照片更好看', '做得高级一点', '字体用宋体']],
  ['frame', ['左侧留白', '杯子放大一点', '把杯子移到左边', '居中构图']],
  ['remark', ['不要人物', '没有动物', '杯子不要变形', '保持原来的颜色']],
  ['wordless', ['不要文字与水印', '不要字']],
])('tells what a phrase is about: %s', (about, phrases) => {
  for (const phrase of phrases) expect([phrase, ...subjectsOf(phrase)]).toContain(about);
});

test.each([
  ['主图要突出大容量', ['大容量']],
  ['价格写59元，加个促销价39.9元', ['价格59元', '促销价39.9元']],
  ['支持4K，800x800', ['支持4K']],
])('tells the selling points of "%s" from what the painter is told', (wishes, points) => {
  expect(readWishes(wishes).flatMap(({ about, text }) => (about === 'product' ? text : []))).toEqual(points);
});

test('finds neither words to print nor anything impossible in what the app itself proposes', () => {
  const subjects = new Set(subjectsOf(imagePromptPreferenceChips.join('、')));
  expect(subjects).toEqual(new Set(['look', 'light', 'place', 'frame', 'wordless', 'remark']));
});

test.each([
  ['换成深绿色', undefined],
  ['把杯子改成蓝色', undefined],
  ['换成哑光亮黄色', undefined],
  ['提手换成黑色', '提手'],
  ['把杯子的盖子换成金色', '盖子'],
  ['把音箱的喇叭换成金色', '喇叭'],
  ['自行车换成黑色', undefined],
])('knows what is to be painted: %s', (wish, part) => {
  const paints = readWishes(wish).flatMap((phrase) => (phrase.about === 'paint' ? [phrase.part] : []));
  expect(paints).toEqual([part]);
});

test('keeps apart what one phrase says of several things', () => {
  expect(readWishes('木桌上的保温杯')).toMatchObject([
    { about: 'place', scene: 'wood' },
    { about: 'product', text: '保温杯' },
  ]);
  expect(readWishes('蓝色台灯放在花园里')).toMatchObject([{ text: '蓝色台灯' }, { about: 'place', scene: 'garden' }]);
  expect(readWishes('夜晚卧室，暖光')).toMatchObject([
    { about: 'place', scene: 'wood' },
    { light: { strength: 'dim' } },
    { light: { tone: 'warm' } },
  ]);
});

test.each([
  ['加上文字：新品上市，粉色背景', ['新品上市']],
  ['加上“满199，减50”', ['满199，减50']],
  ['写上新品上市', ['新品上市']],
  ['加上新品上市四个字', ['新品上市']],
  ['图片上写明容量480ml', ['容量480ml']],
  ['左上角加个新品标签', ['新品']],
  ['加一行字，全场包邮', ['全场包邮']],
  ['标题：夏日特惠，副标题：全场五折', ['夏日特惠', '全场五折']],
  ['请加上促销文字', [undefined]],
  ['保持包装文字不变，留出左侧文案空间', []],
  ['画面干净，无乱码文字', []],
  ['写实风格', []],
])('reads what "%s" wants to be written', (wishes, words) => {
  expect(readWishes(wishes).flatMap((phrase) => (phrase.about === 'words' ? [phrase.words] : []))).toEqual(words);
});

test.each([
  ['杯子高18cm，直径：7.2 厘米，容量约480ml', ['高 18 cm', '直径 7.2 厘米', '容量 480 ml']],
  ['重300g，净重 0.2 千克', ['重 300 g', '净重 0.2 千克']],
  ['尺寸 25×12*18 cm', ['长 25 cm', '宽 12 cm', '高 18 cm']],
  ['杯子高9公分，净含量30ml', ['高 9 公分', '净含量 30 ml']],
  ['台灯高42cm，灯罩直径25cm，线长1.5米', ['高 42 cm', '灯罩直径 25 cm', '线长 1.5 米']],
  ['长30宽12高22cm', ['长 30 cm', '宽 12 cm', '高 22 cm']],
  ['28cm×20cm×10cm', ['长 28 cm', '宽 20 cm', '高 10 cm']],
  ['放在高高的石台上，留 2 处空白', []],
])('reads the measures of "%s"', (wishes, measures) => {
  expect(readMeasures(wishes).map(({ name, value }) => `${name} ${value}`)).toEqual(measures);
});

test('knows where words are to stand', () => {
  expect(readWishes('右下角写上“¥39”，按钮写立即抢购')).toMatchObject([
    { words: '¥39', where: 'bottom-right' },
    { words: '立即抢购', where: 'button' },
  ]);
});
