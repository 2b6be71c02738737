import { parts } from './readPaint.ts';
import { isAt, readPlace } from './readSurroundings.ts';

const someone =
  '人物|美女|帅哥|主播|手模|[男女](?:孩子?|生|人|士)|小姐姐|姑娘|小伙子?|妈妈|爸爸|宝宝|婴儿|小孩|孩子|儿童|小朋友|老人|情侣';
const animal = '[猫狗兔鸟][咪狗子]?|柯基|金毛|蝴蝶|蜜蜂|鱼|动物|宠物';
const acting = '(?=$|.着|[在拿捧抱穿戴坐站走躺趴睡跑跳喝吃玩笑看举围一出入])'; // not 宝宝餐椅 or 猫粮
const thing =
  '(?:鲜?花[瓣朵]?|[树落]叶|水果|柠檬|橙子|草莓|咖啡|[热冷开清]水|水[花珠滴汽]|茶水|牛奶|果汁|酒|冰块|气泡|热气|蒸汽|烟雾|火焰|雪花|羽毛|彩带|气球)';
const beside = '(?:旁边?|边上|身边|周围|四周|里面|[后前]面)';
const remove = '(?:[去删拿抹Pp]掉|[删移]除)';

/** What neither the photo nor a set shows. */
const impossible = Object.values({
  beings: `(?:[让请找来配加放要坐站抱牵]|有(?!了)|出现|[一两几][个位名只条群]).{0,5}(?:${someone}|${animal})${acting}`,
  people: `(?:[有来找]个?|[一两几]个|一家)人${acting}|模特(?!同款|款|架)|真人(?:出镜|上身|佩戴|演示|展示|试|穿|拿)`,
  hands: '手[里上中心]*[拿握捧端提举托]着|^手[持握捧]着?$|只手(?=$|[拿握捧端提举托伸在])',
  bodies: '^[要想]?[戴穿拿握]在[手脚脖][里上子]*(?:的(?:效果|样子))?$',
  things: `(?:[加放撒摆铺倒配冒溅飘]|点缀).{0,4}${thing}(?=$|[进在飘落溅升滴和跟或、]|什么|之类|[点装][缀饰])|^${thing}.{0,4}[飘落溅升滴]`,
  amounts: `(?:${beside}|[桌台]上|[加放撒摆]).{0,3}[一两几三有][片朵颗束枝本杯盘碗支把](?![光装])\\p{Script=Han}`,
  company: `${beside}(?:再|要)?[放摆坐来][个点些一只](?!.*(?:[光影字空白]|绿植|植物|礼[物盒]))`,
  parts: `(?:[加配]上?|装上)(?:一?个)?${parts}$|${remove}.{0,4}${parts}$|^把?.{0,4}${parts}${remove}`,
  sides: '(?:展示|拍|看(?!起|上去)|露|要|转到|给).{0,6}(?:[背侧反]面|底部|里面|内部|剖面)|把.{0,2}[背反]面',
  views: '^(?:[背侧反]面|[俯仰][视拍]图?|平铺|爆炸图)(?:角度|视角|图|照|拍摄?)*$|换个?(?:角度|视角|方向|机位)',
  insides: '^(?:把.{1,6}|[能想要]|帮我|最好)?[切掰剥打拆剖掀拧揭]开(?:看|[一两]|露|来|最好|后?的?样子|$)',
  drawings: '(?:[漫插油国]画|动漫|卡通|水[彩墨]画?|素描|像素|简笔画|手绘|二次元|剪纸|浮世绘)(?:风格?|效果|画风|画)$',
  materials: '^(?!.*背景).*[换改]成.{1,6}材质',
  english: `(?:^|with |and )(?:an?|some|two) (?:\\w+ )?(?:(?:girl|boy|kid|model|cat|dog)s?|(?:wo)?m[ae]n|baby|person)(?= \\w+ing|$)`,
}).map((rule) => new RegExp(rule, 'iu'));

/** Said of the product: 让宝宝睡得香, 两个人坐也稳 */
const isPraise = /(?<!能)不|(?<![觉显])得|够|也[能可很稳好行]|[都就]能|更(?![好高美])|刚好|轻松|舒服|配料|加了/;

/** The phrase, when it asks for something that certainly can't be drawn. */
export const findImpossible = (phrase: string): string | undefined =>
  impossible.some((rule) => rule.test(phrase)) && !isPraise.test(phrase) ? phrase : undefined;

/** Places of which there is no set. */
const elsewhere =
  '海底|深海|水[下中]|沙漠|雪[山地景]|冰川|草原|山[顶谷]|火山|悬崖|[湖河溪]边|瀑布|泳池|星空|银河|太空|宇宙|月球|火星|街[头道上]|马路|城市|都市|商场|超市|机场|车站|地铁[里站上]|教室|学校|健身房|篮球场|操场|浴室|卫生间|洗手[间台]|舞台|车[里内]|飞机上|船上|工[厂地]|仓库|寺庙|古镇|竹林|稻田|城堡|铁塔|长城|故宫';

/** The phrase, when the product is to be at one of these places; 能上飞机 and 放浴室用的 praise it. */
export const findElsewhere = (phrase: string): string | undefined =>
  isAt(phrase, elsewhere) && !readPlace(phrase) && !/[能可不得]|用的/.test(phrase) ? phrase : undefined;
