/*
 * Feeds phrases that a seller might type to the two readers and compares the fields they return.
 * Some tests ask which fields were filled at all, through a helper that lists their names; the
 * others compare the contents of one field, such as the prices, the words to write or the paint.
 * Phrases that must find nothing matter as much as those that find something, since a wrong guess
 * would change the picture.
 */
import { expect, test } from 'vitest';
import { readMeasures } from '../../../../server/understanding/readMeasures.ts';
import { readWishes } from '../../../../server/understanding/readWishes.ts';

/** Names of what was found in a text, besides the text itself. */
const findings = (said: string): string[] => {
  // These four may be filled for a harmless remark too, so they do not count as findings. Of the
  // rest, a field counts unless it is falsy or an empty list.
  const { text: _text, home: _home, measures: _measures, facts: _facts, ...found } = readWishes(said);
  return Object.entries(found).flatMap(([name, value]) =>
    value && !(Array.isArray(value) && value.length === 0) ? name : [],
  );
};

test.each([
  '猫爪杯 婴儿车 自行车 水彩笔 雪地靴 手持风扇 手拿包 汽车坐垫 沙滩裤 泳池玩具 星空投影灯 真人同款假发 抱枕 街舞鞋 喝水杯 粉底液 口红 猫粮 咖啡杯',
  '内部304不锈钢 316不锈钢 活动价99元 全场包邮 可拆开清洗 倒置不漏水 宝宝爱吃 添加玻尿酸 加厚底部 燃烧时间长 两个口袋 一个人就能装 加水就能用 补水 一只手就能拿 两个人坐也稳 能上飞机 让宝宝睡得香 让妈妈抱娃不累 手握着很舒服 看得见里面的料 配一把钥匙 放车里也不化 放浴室用的 够一家人吃 亮点是双面可用 显白 赣南脐橙 配料只有牛奶 加了黄酒',
  '主要卖给宝妈 适合送女朋友 帮我写好看点 和上一张风格一致 颜色和标签文字不变 颜色鲜艳一点 发小红书用 内容丰富一点 做得高级一点 换成更温馨的氛围 突出磨砂金属材质 字体用宋体 标题不要写促销两个字 标题换成红色 “国潮”风格 不要人物 没有动物 杯子不要变形 写实风格 画面干净，无乱码文字 背景跟杯子搭就好 放在瑜伽垫上 字不要太大 文字不要挡住产品 不要改文字 不要白色的字 不要有错别字 瓶身上的字不要去掉 文案不要夸张 免费刻字 不锈钢刻字 不要原来的背景 原木背景板 背景保持干净 场景保持简洁 标题要吸引人 太灰了',
])('does nothing about names, properties and remarks: %s', (texts) => {
  // The phrases are split at spaces, so none of them may contain one. The expected list holds the
  // text alone, which means no findings.
  for (const text of texts.split(' ')) expect([text, ...findings(text)]).toEqual([text]);
});

// Split at slashes here, because the English phrases contain spaces.
test.each([
  [
    'impossible',
    '一个女孩拿着杯子/让一条大鲈鱼咬着它/戴在手上的效果/旁边有一只小猫/让模特佩戴/加几片花瓣/手里拿着的杯子，背景里有一只猫咪/用手拿着/倒入热水/倒酒/把盖子打开/冒着热气/换成玻璃材质的/去掉标签/把商标去掉/俯视角度/换个角度/展示背面/把背面也拍出来/卡通风格/油画效果/a girl holding the mug by the window/on a marble table with a cat',
  ],
  [
    'place',
    '放在厨房的木桌上/放在大理石台面上/夏天海边沙滩/背景换成大理石台面/去掉背景/温馨的儿童房背景/蓝天白云/换成商务办公背景/on a wooden table',
  ],
  [
    'ground',
    '粉色背景/背景换成浅蓝色/蓝色的背景/背景用喜庆的红色/底色换成奶白色/背景换成天蓝色/天蓝色背景/底色换粉的/pink background please/white background/墨绿色做底/背景太暗，换成白色',
  ],
  ['tint', '整体偏粉色系/奶油色/粉粉的/还是黄色吧'],
  ['light', '从右边打暖光/冷色调/加上柔和的光影/太暗了/颜色偏黄/warm light'],
  ['frame', '左侧留白/杯子放大一点/把杯子移到左边/居中构图'],
  [
    'isWordless',
    '不要文字与水印/不要字/不要写字/不要加任何文字/图上不要有字/no text please/文字不要/字我自己加/去掉文字/没有字的图/一个字都别出现/中文一个都不能有/文案我后面自己放/别整那些字/without any text',
  ],
  [
    'keepsBackground',
    '背景不要动/背景保持不变/不要换背景/保留原来的背景/别改背景/背景千万别动/背景就用原来的/还是原来那个背景/背景別給我改了/背景不變/keep the background',
  ],
  ['elsewhere', '冬天雪山脚下/星空背景/泳池边/放在洗手台上'],
  ['isTitled', '请加上促销文字'],
])('is certain about %s: %s', (name, texts) => {
  // Other findings beside the named one are allowed.
  for (const text of texts.split('/')) expect([text, ...findings(text)]).toContain(name);
});

// Facts are what could be printed about the product. Numbers that belong to the order, such as a
// budget, a count of pictures or a deadline, must not slip in, which the last row checks with an
// empty list.
test.each([
  ['主图要突出大容量', ['大容量']],
  ['价格写59元，加个促销价39.9元', ['价格59元', '促销价39.9元']],
  ['可进微波炉，可进洗碗机，防烫手柄', ['可进微波炉', '可进洗碗机', '防烫手柄']],
  ['吸力大、噪音低、续航60分钟，做两版', ['吸力大', '噪音低', '续航60分钟']],
  ['一斤装 19.9 两斤装 35', ['一斤装 19.9', '两斤装 35']],
  ['支持4K，800x800，三个尺寸：小号12cm', ['支持4K', '小号12cm']],
  ['Winter Sale! $24.99，定金50抵100', ['$24.99', '定金50抵100']],
  ['产品名称：筋膜枪；卖点：1、力度大 2、噪音小', ['筋膜枪', '力度大', '噪音小']],
  ['一键开盖/食品级内胆，39元/件', ['一键开盖', '食品级内胆', '39元/件']],
  ['防漏、不发黄、帮我写三个卖点、5分钟烧开，保质期30天', ['防漏', '不发黄', '5分钟烧开', '保质期30天']],
  ['预算100元，要3张，颜色不掉，发我2版，3天内要，像卖2000元的东西，微信号 abc123，99%还原', []],
])('tells the prices and properties of "%s" from what the painter is told', (wishes, facts) => {
  expect(readWishes(wishes).facts).toEqual(facts);
});

// A part is named when the colour is meant for a piece of the product, such as the lid. 自行车
// contains 车 but is the whole product, so it yields no part.
test.each([
  ['换成深绿色', undefined],
  ['把杯子改成蓝色', undefined],
  ['换成哑光亮黄色', undefined],
  ['红色改黑色', undefined],
  ['提手换成黑色', '提手'],
  ['把杯子的盖子换成金色', '盖子'],
  ['把音箱的喇叭换成金色', '喇叭'],
  ['自行车换成黑色', undefined],
])('knows what is to be painted: %s', (wish, part) => {
  // Any colour will do; an expected part of undefined adds no key.
  expect(readWishes(wish).paint).toEqual({ colour: expect.anything(), ...(part && { part }) });
});

test('keeps apart what one text says of several things', () => {
  expect(readWishes('木桌上的保温杯')).toMatchObject({ place: 'wood', text: '木桌上的保温杯' });
  // The blue belongs to the lamp, so it must not become the background.
  expect(readWishes('蓝色台灯放在花园里')).not.toHaveProperty('ground');
  // Here the red is the background's, so nothing is to be painted.
  expect(readWishes('换成红底')).toMatchObject({ ground: { hue: 4 }, paint: undefined });
  expect(readWishes('夜晚卧室，暖光')).toMatchObject({ place: 'wood', light: { tone: 'warm', strength: 'dim' } });
  // A plain background rules out the place, but the outdoor feeling is kept as the home.
  expect(readWishes('户外感觉，白色背景')).toMatchObject({ place: undefined, home: 'garden' });
  expect(readWishes('浅一点的绿色背景').ground).toEqual(readWishes('浅绿色背景').ground);
  // Too yellow is a complaint, so the light turns cool to make up for it; the next line asks for a
  // warm tone and gets it.
  expect(readWishes('颜色偏黄').light).toEqual({ tone: 'cool' });
  expect(readWishes('整体偏暖色调').light).toEqual({ tone: 'warm' });
  // After a change of mind the last colour counts.
  expect(readWishes('蓝色背景 不对 还是黄色吧')).toMatchObject({ tint: { hue: 46 } });
});

// The rows with an empty list name text without giving it: a wish for some selling points, a
// remark on the lettering, or words already on the product. In the others the instructions around
// the words are dropped, such as 四个字 or 字大点, and words that were refused, as in 别写美白, are left
// out.
test.each([
  ['加上文字：新品上市，粉色背景', ['新品上市']],
  ['加上“满199，减50”', ['满199，减50']],
  ['写上新品上市', ['新品上市']],
  ['加上新品上市四个字', ['新品上市']],
  ['图片上写明容量480ml', ['容量480ml']],
  ['左上角加个新品标签', ['新品']],
  ['加一行字，全场包邮', ['全场包邮']],
  ['标题：夏日特惠，副标题：全场五折', ['夏日特惠', '全场五折']],
  ['写上 防漏 防摔 可以水煮 字体圆圆的可爱点', ['防漏', '防摔', '可以水煮']],
  ['两电一充 扭力大 都给我写上去', ['两电一充', '扭力大']],
  ['别写美白，写补水就行', ['补水']],
  ['标题 一杯暖一冬 字大点', ['一杯暖一冬']],
  ['右边写三行：省电、静音、好清洗', ['省电', '静音', '好清洗']],
  ['标题写好茶自然香，红底白字', ['好茶自然香']],
  ['标题换成 冬日暖阳', ['冬日暖阳']],
  ['标题写实木餐桌，副标题：图书馆同款', ['实木餐桌', '图书馆同款']],
  ['标题：字要大，副标题：吸引人的', []],
  ['标题写陪你过冬，图片要清晰', ['陪你过冬']],
  ['怕辣莫点!就这四个字', ['怕辣莫点!']],
  ['镜头那块儿特写 有个小霉点也要能看见', []],
  ['竞争对手写“最低价”，我们也写一个', ['最低价']],
  ['价格打问号 写成 ¥?9 吊胃口', []],
  ['帮我写三个卖点，写一句祝福的话', []],
  ['按键标注清楚，加文字说明，优势写出来', []],
  ['产品名称：保温杯，卖点：大容量，放在木桌上', []],
  ['保持杯身上的“暮野”不变', []],
  ['保持包装文字不变，留出左侧文案空间', []],
])('reads what "%s" wants to be written', (wishes, words) => {
  expect(readWishes(wishes).words).toEqual(words);
});

// Worked cases: 长2米1 is 2.1 米, and 半 adds a half, so 2公分半 is 2.5. A number without a unit borrows
// one from its neighbour, as 直径20 does from 公分. Two sizes with different heights leave no single
// height, so only the weight remains. Three numbers become length, width and height, but 20*7*7,
// with two equal sides, stays one size.
test.each([
  ['杯子高18cm，直径：7.2 厘米，容量约480ml', ['高 18 cm', '直径 7.2 厘米', '容量 480 ml']],
  ['重300g，净重 0.2 千克', ['重 300 g', '净重 0.2 千克']],
  ['尺寸 25×12*18 cm', ['长 25 cm', '宽 12 cm', '高 18 cm']],
  ['杯子高9公分，净含量30ml', ['高 9 公分', '净含量 30 ml']],
  ['台灯高42cm，灯罩直径25cm，线长1.5米', ['高 42 cm', '灯罩直径 25 cm', '线长 1.5 米']],
  ['长30宽12高22cm', ['长 30 cm', '宽 12 cm', '高 22 cm']],
  ['长2米1，坐高42公分', ['长 2.1 米', '坐高 42 公分']],
  ['展开180×60cm', ['长 180 cm', '宽 60 cm']],
  ['28cm×20cm×10cm', ['长 28 cm', '宽 20 cm', '高 10 cm']],
  ['直径20 厚2公分半', ['直径 20 公分', '厚 2.5 公分']],
  ['尺寸 20*7*7cm，重300克', ['尺寸 20×7×7 cm', '重 300 克']],
  ['S码高20cm，L码高30cm，重1斤半', ['重 1.5 斤']],
  ['高20 宽10', ['高 20', '宽 10']],
  ['裙长有95、98、101三种', []],
  ['放在高高的石台上，留 2 处空白，比上一代高20%，续航长8小时', []],
])('reads the measures of "%s"', (wishes, measures) => {
  expect(readMeasures(wishes).map(({ name, value }) => `${name} ${value}`)).toEqual(measures);
});

// The text of the button is kept apart from the words and does not appear among them.
test('knows where words are to stand', () => {
  expect(readWishes('右下角写上“¥39”，按钮写立即抢购')).toMatchObject({
    words: ['¥39'],
    corner: 'bottom-right',
    button: '立即抢购',
  });
});
