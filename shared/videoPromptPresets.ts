/**
 * Holds the ready-made texts that steer a product video and finds one by its id. Each template
 * hands its own sentences to createVideoPrompt, which joins them and appends the shared closing
 * text, so a stored prompt is complete and needs no further assembly. That happens once, while the
 * module loads, so videoDeliveryInstruction has to be set above the array. `as const` keeps the
 * ids as literal types, and `satisfies` checks each entry against this interface.
 */
export interface VideoPromptPreset {
  /**
   * Lookups compare it with `===`, so it has to be unique: of two equal ids only the first would
   * be found. After a renaming, the old id leads to "custom".
   */
  id: string;
  name: string;
  shortName: string;
  /**
   * Does not enter the prompt, so rewording it leaves the finished text as it was.
   */
  description: string;
  /** The finished text, which fits the prompt box of 900 characters. Empty only for "custom". */
  prompt: string;
}

/** Closes every template: how the shot runs, what must stay true, and how it ends. */
const videoDeliveryInstruction = [
  '开头从首帧自然接起，不跳动；中段完成核心展示；结尾减速，停在稳定的主画面；全程只有一个主要运镜，加一个主体或环境的次要动作。',
  '商品始终是同一件，型号、轮廓、比例、部件数量、颜色、材质观感、标志、已有文字和包装都不变，不突然变形、融化、增减部件或变出第二件，不编造背面；手、液体、布料、包装、接触面、反光、影子和受力前后连续，合乎物理。',
  '画面的丰富来自前中后景的视差、自然的景深、一次清楚的焦点变化、受控的高光移动和环境的轻微反应，不靠无意义的粒子、夸张的烟雾、甩镜头、频繁变焦、连续旋转和跳切，商品始终是第一焦点。',
  '首帧的构图、角度、光线和主体状态平顺延续，镜头和动作在结尾前慢下来，最后一帧是清楚稳定、可以直接剪用的商品画面，没有闪烁、果冻变形、穿模、漂移、曝光突变、乱码文字和水印。',
].join('');

/** The templates in the order in which lists show them. "custom" also stands in for those that exist no longer. */
export const videoPromptPresets = [
  {
    id: 'custom',
    name: '自定义',
    shortName: '自定义',
    description: '仅使用当前输入的视频运动描述',
    prompt: '',
  },
  {
    id: 'stable-showcase',
    name: '稳定展示',
    shortName: '稳定',
    description: '稳定主体与轻微光影变化，适合通用商品展示',
    prompt: createVideoPrompt(
      '安静、有质感地展示商品，但不要拍得像一张静止的照片。',
      '从首帧构图出发，镜头极慢、极小幅地推近，带一点横向视差。',
      '中段让一道柔和的高光沿轮廓或表面滑过，背景虚实和环境里的一样东西只有几乎察觉不到的变化。',
      '商品本身不动，最多有合乎物理的细微反应。',
      '结尾高光停在最显材质的位置，镜头放慢，完整轮廓留在画面里。',
    ),
  },
  {
    id: 'camera-push',
    name: '镜头推进',
    shortName: '推进',
    description: '由整体缓慢推进到主体或关键细节',
    prompt: createVideoPrompt(
      '从整个环境推近到商品的关键细节。',
      '保留首帧里商品与环境的关系，镜头沿一条稳定的轴线慢慢靠近。',
      '中段靠视差和逐渐变浅的景深收拢视线，焦点只转移一次，从整体落到信息最多的部位：标志、结构、按键、接口或材质。',
      '起步和停下都要缓，不用数码放大，也不没完没了地逼近。',
      '结尾停在一个完整的近景：细节清楚，仍认得出是哪件商品。',
    ),
  },
  {
    id: 'camera-orbit',
    name: '环绕运镜',
    shortName: '环绕',
    description: '小幅环绕主体，增强空间感和立体感',
    prompt: createVideoPrompt(
      '镜头绕着商品走一小段弧线，拍出立体感。',
      '从首帧角度起步，移动平稳，最多绕四分之一圈，距离和水平线基本不变。',
      '掠过的前景、背景视差、轮廓光和变化的反光带出侧面结构，只拍素材能支持的部分，绝不转到没见过的背面。',
      '结尾停在比首帧稍偏侧的主视角，正面和侧面同时看得见。',
    ),
  },
  {
    id: 'turntable',
    name: '旋转展示',
    shortName: '旋转',
    description: '商品或展台缓慢旋转，突出外形与质感',
    prompt: createVideoPrompt(
      '拍一段精品展台的旋转展示。',
      '镜头和背景不动，商品或它下面的转台绕竖直轴慢慢转，总共转四分之一到半圈。',
      '先让人看清正面，再匀速转动，依次带出轮廓、侧面层次和高光；素材能支持的角度才转过去，不编造背面。',
      '接触阴影和反光一直跟着转动，不断开。',
      '结尾减速，停在 45 度主视角。',
    ),
  },
  {
    id: 'detail-motion',
    name: '细节特写',
    shortName: '细节',
    description: '微距移动与光线流动，突出材质和工艺',
    prompt: createVideoPrompt(
      '用微距拍出商品的质感。',
      '从首帧里的商品整体或局部，自然进入同一个空间，只跟一处真实细节。',
      '镜头做一小段微距平移或推近；中段平顺地移一次焦，从前景纹理拉到关键结构，边缘、接口、按键、缝线或表面纹理依次变清楚。',
      '景深和反光受控，高光不过曝，不在几处不相干的细节之间来回找。',
      '结尾焦点稳稳停在关键部位。',
    ),
  },
  {
    id: 'scene-atmosphere',
    name: '场景氛围',
    shortName: '场景',
    description: '环境产生自然动态，商品保持视觉焦点',
    prompt: createVideoPrompt(
      '让环境讲一点故事，商品始终清楚。',
      '商品位置和场景与首帧一致。',
      '从环境里选一个最合品类的主要动态：移动的窗光、升起的热气、细小的水波、轻动的窗帘，或背景里走过的虚化人影；前景再有一个更轻的呼应。',
      '镜头只缓慢横移或稍微推近；运动方向、风向、反光和影子彼此一致，不加无意义的粒子。',
      '结尾环境静下来，光回到商品上。',
    ),
  },
  {
    id: 'person-usage',
    name: '人物使用',
    shortName: '人物',
    description: '人物以自然动作演示商品使用状态',
    prompt: createVideoPrompt(
      '用一个完整、自然的动作演示商品怎么用。',
      '动作符合商品明确的用途，一气呵成：手入画，正确接触商品，完成一次操作或使用，然后停住。',
      '镜头轻微跟随，或用稳定的近景记录，不另加环绕。',
      '手指数量、关节、握法、大小比例、接触、用力和遮挡都真实，表演不夸张。',
      '随后动作放慢，功能部位、商品全貌或使用结果清楚地留在画面里。',
    ),
  },
  {
    id: 'function-demo',
    name: '功能演示',
    shortName: '功能',
    description: '围绕明确功能完成一次清楚的操作过程',
    prompt: createVideoPrompt(
      '只演示一个功能，因果一看就懂。',
      '功能必须是首帧里看得见的，或用户写明的；连续分三段：准备好的状态、动作、看得见的结果。',
      '开头完整交代商品和功能部位；一次准确的操作引起变化，镜头稍微靠近，跟住关键部位；结果停留到让人看明白。',
      '按键、盖子、接口、液体、机构或指示灯按真实顺序变化，合乎物理，不展示看不见的内部原理。',
    ),
  },
  {
    id: 'unboxing-display',
    name: '开箱陈列',
    shortName: '开箱',
    description: '包装开启、商品取出或陈列过程',
    prompt: createVideoPrompt(
      '拍一次有仪式感、但克制的开箱。',
      '首帧是合上的包装，或商品还被遮住一部分；双手按包装的真实结构打开一次，取出或露出商品，摆到看得清楚的位置。',
      '镜头固定在侧上方，或稍微推近，跟住三个瞬间：包装打开、商品出现、最后陈列。',
      '包装、内衬、配件数量和商品前后一致，不多出赠品。',
      '看不清包装怎么打开时，改为平稳移开遮盖物。',
    ),
  },
  {
    id: 'brand-commercial',
    name: '品牌广告',
    shortName: '品牌',
    description: '电影感运镜与品牌氛围光影',
    prompt: createVideoPrompt(
      '拍一个让人记住、又很克制的品牌广告镜头。',
      '先用轮廓光或材质特写让商品显出来，再沿一条连续的慢推或小弧线移动。',
      '中段，品牌主色的低饱和环境光、表面高光和前景遮挡依次叠出层次，同时看清一处关键设计。',
      '不用夸张的闪光、粒子风暴和快速转场。',
      '结尾是完整的主视觉构图，标志或最有辨识度的结构清楚，光线稳定，最后一帧可以直接当广告封面。',
    ),
  },
  {
    id: 'ecommerce-spot',
    name: '电商短片',
    shortName: '短片',
    description: '从整体到细节形成连贯的商品展示节奏',
    prompt: createVideoPrompt(
      '拍一段用在商品详情页的短片，信息适中。',
      '一个连续镜头分三拍：先看完整的商品和环境；再用轻推、短距离平移或一次移焦，看核心细节或一眼能懂的用处；最后回到更好看的商品全貌。',
      '可以加一个自然的操作或环境的轻微反应，但不与镜头抢戏。',
      '节奏清楚，衔接平顺，不频繁跳切，不套模板炫技。',
      '看完能记住商品的外观、一处关键细节和一个使用印象。',
    ),
  },
] as const satisfies readonly VideoPromptPreset[];

/**
 * Goes through the list in order and always gives an entry: "turntable" finds its template, while
 * null, undefined or an unknown id gives "custom" with its empty prompt. The result is the shared
 * entry itself and not a copy, so a caller that wrote to it would change it for all others.
 */
export function getVideoPromptPreset(id?: string | null): VideoPromptPreset {
  // `find` gives undefined when no id matches, and then index 0 is taken. "custom" therefore has
  // to stay first; another template put on top would become the answer for unknown ids.
  return videoPromptPresets.find((preset) => preset.id === id) ?? videoPromptPresets[0];
}

/**
 * Joins the sentences in the order given and without a separator, so each has to bring its own
 * closing punctuation. It has to remain a function declaration: the array above calls it during
 * loading, and a `const` at this place would not be initialised by then.
 */
function createVideoPrompt(...coreInstruction: string[]): string {
  // The closing text counts towards the length of each template built here, so a longer one can
  // push several of them over the limit of the prompt box at once.
  return coreInstruction.join('') + videoDeliveryInstruction;
}
