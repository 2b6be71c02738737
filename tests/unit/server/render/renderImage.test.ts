/*
 * Renders real pictures from a small drawn packshot and judges them by their pixels, size and
 * type. The first group covers new pictures, the second edits of a given photo, and the last test
 * the extension to another ratio. Each order is the shared request with a few fields replaced, and
 * readPixels decodes the answer so that single points can be compared with the packshot's known
 * layout. Orders that can't be met must reject with a message saying that nothing is charged or
 * what to change.
 */
import sharp from 'sharp';
import { describe, expect, test } from 'vitest';
import type { ImageRequest } from '../../../../server/render/contract.ts';
import { Refusal } from '../../../../server/render/Refusal.ts';
import { renderImage } from '../../../../server/render/renderImage.ts';
import { sheetTemplates } from '../../../../server/render/sheetLayouts.ts';
import { productShotPresets } from '../../../../shared/productShotPresets.ts';
import { drawPackshot, smallPicture } from './packshot.ts';

const packshot = await drawPackshot();
/**
 * One even colour from rim to rim, so there is no product that could be cut out of it.
 */
const plainWall = await sharp({ create: { width: 300, height: 300, channels: 3, background: 'teal' } })
  .png()
  .toBuffer();
const request: ImageRequest = { ...smallPicture, source: packshot };

/**
 * Adds an alpha channel where there is none, so a point is always four values, even from a JPEG.
 * The index isn't checked: an x beyond the width reads from the next row.
 */
async function readPixels(picture: Buffer) {
  const { data, info } = await sharp(picture).ensureAlpha().raw().toBuffer({ resolveWithObject: true });
  const at = (x: number, y: number) => [...data.subarray((y * info.width + x) * 4, (y * info.width + x) * 4 + 4)];
  return { at, width: info.width, height: info.height };
}

const sceneText = productShotPresets.find(({ id }) => id === 'scene')!.prompt;

describe('a new picture', () => {
  // The sizes are whole multiples of the reduced ratio, near the wanted area of 96² = 9216. So
  // 1000:1500 becomes 2:3, and 39 times that is 78 × 117 = 9126 pixels.
  test.each([
    { aspectRatio: '4:5', presetId: 'scene', format: 'png', size: [84, 105] },
    { aspectRatio: '21:9', presetId: 'white-main', format: 'jpeg', size: [147, 63] },
    { aspectRatio: '1:4', presetId: 'detail-page-long', format: 'webp', size: [48, 192] },
    { aspectRatio: '4:1', presetId: 'function-analysis', format: 'png', size: [192, 48] },
    { aspectRatio: '1000:1500', presetId: undefined, format: 'png', size: [78, 117] },
  ] as const)('has exactly the ratio $aspectRatio and the type $format', async ({ size, ...wished }) => {
    const { width, height, format } = await sharp(await renderImage({ ...request, ...wished })).metadata();
    expect({ size: [width, height], format }).toEqual({ size, format: wished.format });
  });

  test('comes out the same when it is drawn again, and differs from the next of its series', async () => {
    const scene = { ...request, presetId: 'scene' };
    // All three share one seed, so the variant alone accounts for the difference of the last.
    const [first, again, next] = await Promise.all([scene, scene, { ...scene, variant: 1 }].map(renderImage));
    expect(first!.equals(again!)).toBe(true);
    expect(first!.equals(next!)).toBe(false);
    // A cut-out has no backdrop that could vary, yet its variants have to differ as well.
    const cutOut = { ...request, prompt: '透明背景' };
    const [one, other] = await Promise.all([cutOut, { ...cutOut, variant: 1 }].map(renderImage));
    expect(one!.equals(other!)).toBe(false);
  });

  test.each(Object.keys(sheetTemplates))('is never like another of the five in a series: %s', async (presetId) => {
    const order = { ...request, presetId, aspectRatio: '1:1', prompt: '高 18 cm' };
    const series = [0, 1, 2, 3, 4].map((variant) => renderImage({ ...order, variant }));
    // Shrinking to 16 × 16 leaves the rough layout and colours, so small differences in detail
    // don't count as another look.
    const looks = await Promise.all(
      (await Promise.all(series)).map((picture) => sharp(picture).resize(16, 16, { fit: 'fill' }).raw().toBuffer()),
    );
    // Compares each of the ten pairs once. The sum is divided by 768 = 16 × 16 pixels × 3
    // channels, which gives the mean difference per value on the scale to 255.
    const differences = looks.flatMap((one, at) =>
      looks.slice(at + 1).map((other) => one.reduce((sum, value, i) => sum + Math.abs(value - other[i]!), 0) / 768),
    );
    expect(Math.min(...differences)).toBeGreaterThan(6);
  });

  test.each([
    ['白色背景', [255, 255, 255]],
    ['蓝色背景', [58, 113, 175]],
  ])('a sheet of close-ups has the background that is asked for: %s', async (prompt, colour) => {
    const { at, width, height } = await readPixels(await renderImage({ ...request, presetId: 'detail', prompt }));
    // One bottom corner in the exact colour is enough, so a close-up may reach into the other.
    expect([at(0, height - 1), at(width - 1, height - 1)]).toContainEqual([...colour, 255]);
  });

  // A row with source: undefined takes the photo away, because the spread overwrites the field. A
  // row without that key keeps the packshot.
  test.each([
    { presetId: 'person-usage', prompt: '一个女孩拿着杯子', reason: /一个女孩/ },
    { presetId: undefined, prompt: '一双白色运动鞋放在木盒上', source: undefined, reason: /添加商品图/ },
    { presetId: undefined, prompt: '红色口红', source: undefined, reason: /添加商品图/ },
    { presetId: undefined, prompt: '一杯拿铁咖啡放在木桌上', source: undefined, reason: /添加商品图/ },
    { presetId: 'scene', prompt: '冬天雪山脚下，高级感', reason: /“冬天雪山脚下”.*不会扣费/ },
    { presetId: 'scene', prompt: '提手换成黑色', reason: /“提手”.*不会扣费/ },
    { presetId: 'scene', prompt: '放在花园里，蓝色背景', reason: /蓝色背景.*不会扣费/ },
    { presetId: 'scene', prompt: '', source: plainWall, reason: /无法把商品/ },
    { presetId: 'scene', prompt: `${sceneText}透明背景`, reason: /只写透明背景.*不会扣费/ },
    { presetId: 'custom', prompt: '放在木桌上，透明背景', reason: /只写透明背景.*不会扣费/ },
    { presetId: 'custom', prompt: '保温杯，透明背景', source: undefined, reason: /添加商品图.*不会扣费/ },
  ])('is refused when it could not show what is asked: $presetId $prompt', async ({ reason, ...order }) => {
    // Turns the rejection into a value. If the picture is drawn after all, the answer is a Buffer
    // and the next check fails.
    const answer = await renderImage({ ...request, ...order }).catch((error: unknown) => error);
    expect(answer).toBeInstanceOf(Refusal);
    expect((answer as Refusal).message).toMatch(reason);
  });

  // In the second row the wishes come from the earlier prompts in origin: blue first, then green,
  // so green has to win.
  test.each([
    ['换成深绿色', undefined],
    ['', { photo: packshot, prompts: ['换成蓝色', '换成深绿色，木桌'] }],
  ])('shows the product in the colour that was asked for last, and its label white: %s', async (prompt, origin) => {
    // A square of 400 × 400 is large enough to tell body and label apart at the fixed points
    // below.
    const order = { ...request, origin, area: 400 ** 2, presetId: 'white-main', prompt };
    const picture = await readPixels(await renderImage(order));
    const [red = 0, green = 0, blue = 0] = picture.at(160, 120); // above the label
    expect(green - Math.max(red, blue)).toBeGreaterThan(20);
    expect(green).toBeLessThan(110);
    // The smallest channel is above 225, so the label is not only bright but has taken on no
    // green.
    expect(Math.min(...picture.at(180, 215))).toBeGreaterThan(225);
  });

  test('has a wall in the wished colour behind its wooden table', async () => {
    const { at, width, height } = await readPixels(await renderImage({ ...request, prompt: '放在木桌上，蓝色背景' }));
    // The top right corner shows the wall and the bottom left one the table, both clear of the
    // product. Blue has to lead by 60 in one and red in the other.
    const [wall, table] = [at(width - 1, 0), at(0, height - 1)];
    expect(wall[2]! - wall[0]!).toBeGreaterThan(60);
    expect(table[0]! - table[2]!).toBeGreaterThan(60);
  });

  test('gives up its festive set for another colour', async () => {
    const { at } = await readPixels(await renderImage({ ...request, prompt: '双11大促，蓝色背景' }));
    expect(at(0, 0)[2]! - at(0, 0)[0]!).toBeGreaterThan(60);
  });

  test('ends in pure white, whatever shadow the product throws', async () => {
    const { at, width } = await readPixels(await renderImage({ ...request, area: 300 ** 2, presetId: 'white-main' }));
    // Walks all four sides at once, with width standing for the height too since the picture is
    // square. The set then holds every channel of the rim, alpha included.
    const rim = Array.from({ length: width }, (_, x) => [at(x, 0), at(x, width - 1), at(0, x), at(width - 1, x)]);
    expect(new Set(rim.flat(2))).toEqual(new Set([255]));
  });

  test('says what the user wants it to say', async () => {
    const order = { ...request, area: 400 ** 2, prompt: '白色背景，加上文字：新品上市' };
    const picture = await readPixels(await renderImage(order));
    // Reads the red channel of the top 60 rows. On a white backdrop values below 100 can only come
    // from dark lettering there, and more than 100 such pixels are needed.
    const above = Array.from({ length: 400 * 60 }, (_, at) => picture.at(at % 400, Math.floor(at / 400))[0]!);
    expect(above.filter((value) => value < 100).length).toBeGreaterThan(100);
  });

  test('needs no photo', async () => {
    const { width } = await sharp(
      await renderImage({ ...request, source: undefined, prompt: '蓝色保温杯' }),
    ).metadata();
    expect(width).toBe(96);
  });
});

/** A mask of the packshot's size, transparent where the shape is. */
const maskOf = (shape: string): Promise<Buffer> =>
  sharp(
    Buffer.from(
      `<svg xmlns="http://www.w3.org/2000/svg" width="300" height="400"><path fill-rule="evenodd" d="M0 0H300V400H0z ${shape}"/></svg>`,
    ),
  )
    .png()
    .toBuffer();

describe('an edit', () => {
  // The packshot is 300 × 400, so 3:4 cuts nothing off and a point has the same place before and
  // after.
  const edit: ImageRequest = { ...request, purpose: 'canvas_ai_edit', aspectRatio: '3:4' };
  test.each([
    '去掉标签\n\n删除指定区域中的目标，并根据周围纹理、光影和透视自然补全。',
    '换成蓝色\n\n只替换指定区域中的内容，新内容要匹配原图透视、焦距、噪点、材质和光照。',
    '放到花园里\n\n重做商品背景，保留商品主体、包装文字、商标、形状、颜色和比例。',
    '更亮\n\n重新优化商品布光、曝光、反射和阴影，保持商品结构与品牌内容不变。',
  ])('changes the free region only: %s', async (prompt) => {
    // Frees x from 100 to 280 and y from 170 to 250, the same bounds as in the count below. It
    // takes in the label, parts of the body and handle, and some backdrop, so each of the four
    // edits finds something to change.
    const mask = await maskOf('M100 170h180v80h-180z');
    const [before, after] = await Promise.all([packshot, await renderImage({ ...edit, prompt, mask })].map(readPixels));
    const changed = { free: 0, protected: 0 };
    for (let y = 0; y < 400; y++) {
      for (let x = 0; x < 300; x++) {
        if (before!.at(x, y).join() === after!.at(x, y).join()) continue;
        changed[x >= 100 && x < 280 && y >= 170 && y < 250 ? 'free' : 'protected']++;
      }
    }
    // Not one protected pixel may differ, which rules out lossy encoding and any soft rim that
    // reaches outside the mask.
    expect(changed.protected).toBe(0);
    expect(changed.free).toBeGreaterThan(1000);
  });

  test('removes a word without a trace, and nothing comes from the words around it', async () => {
    // Five upright strokes, 20 high, stand for a word.
    const word = (y: number) =>
      `<path d="M60 ${y}v20m14 0v-20m14 0v20m14 0v-20m14 0v20m14 0v-20" stroke="#222" stroke-width="5"/>`;
    const drawing = (...rows: number[]) =>
      Buffer.from(
        `<svg xmlns="http://www.w3.org/2000/svg" width="300" height="400"><linearGradient id="a"><stop stop-color="#eee"/><stop offset="1" stop-color="#aaa"/></linearGradient><path fill="url(#a)" d="M0 0h300v400H0z"/>${rows.map(word).join('')}</svg>`,
      );
    const order = {
      ...edit,
      prompt: '去掉文字',
      source: await sharp(drawing(150, 190, 230))
        .png()
        .toBuffer(),
    };
    // Frees the middle word, which fills y from 190 to 210, with a margin of 6 above and below.
    // The words at 150 and 230 stay outside.
    const mask = await maskOf('M50 184h94v32h-94z');
    // The same drawing without the middle word is the ideal result: nothing but the gradient in
    // the gap.
    const [expected, result] = await Promise.all(
      [drawing(150, 230), await renderImage({ ...order, mask })].map(readPixels),
    );
    const errors = Array.from({ length: 94 * 32 }, (_, at) => {
      const [x, y] = [50 + (at % 94), 184 + Math.floor(at / 94)];
      return Math.abs(result!.at(x, y)[0]! - expected!.at(x, y)[0]!);
    });
    // The gradient is 170 or brighter and the strokes are 34, so a piece copied from a
    // neighbouring word would exceed 8 by far.
    expect(Math.max(...errors)).toBeLessThan(8);
    // with everything marked, nothing is left to go on with
    await expect(renderImage({ ...order, mask: await maskOf('M0 0h300v400h-300z') })).rejects.toThrow('本次不会扣费');
  });

  test('of a large photo keeps its size and colours', async () => {
    // Noise gives the photo a great many colours, so a PNG reduced to a palette would lose some of
    // them.
    const noise = { type: 'gaussian', mean: 128, sigma: 60 } as const;
    const create = { width: 3000, height: 2400, channels: 3, background: '#808080', noise } as const;
    const source = await sharp({ create }).jpeg().toBuffer();
    const result = sharp(await renderImage({ ...edit, source, aspectRatio: '5:4', prompt: '更亮' }));
    // The request still carries the area of 96², which must not shrink an edit. As 3000 × 2400 is
    // already 5:4, nothing is cut either.
    expect(await result.metadata()).toMatchObject({ width: 3000, height: 2400, isPalette: false });
  });

  test('cuts the middle to the ratio without moving a pixel', async () => {
    // An empty shape leaves the mask opaque all over, so nothing may change although the prompt
    // asks for more light.
    const mask = await maskOf('');
    const [before, after] = await Promise.all(
      [packshot, await renderImage({ ...edit, aspectRatio: '1:1', prompt: '更亮', mask })].map(readPixels),
    );
    expect([after!.width, after!.height]).toEqual([300, 300]);
    // Going from 400 to 300 rows takes 50 off the top, so row 60 of the result is row 110 of the
    // source.
    expect(after!.at(150, 60)).toEqual(before!.at(150, 110));
  });

  // Stands for the fixed instructions that follow the user's words after a blank line. They must
  // not hide or replace the wish.
  const retouch = '完成可落地的电商精修：校正曝光和白平衡、清理瑕疵。';
  test('does what the user asks, whatever its kind, or says that it can not', async () => {
    const onWood = await readPixels(await renderImage({ ...edit, prompt: `把台面换成浅色木桌\n\n${retouch}` }));
    const [red = 0, , blue = 0] = onWood.at(10, 390);
    expect(red - blue).toBeGreaterThan(40); // the packshot's backdrop is grey
    // The last two rows join a transparent background with another edit, and such a pair is
    // refused as a whole.
    for (const prompt of ['给杯子加上盖子', '换成蓝色，透明背景', '去掉标签，透明背景'])
      await expect(renderImage({ ...edit, prompt: `${prompt}\n\n${retouch}` })).rejects.toThrow('本次不会扣费');
  });

  test('does what a note on a region asks', async () => {
    // Builds the prompt as numbered notes between fixed sentences. These sentences mention frames,
    // text and flaws themselves, so the wish has to be picked out of the notes alone.
    const order = async (...notes: string[]) => {
      const prompt = [
        '请严格按照以下画布区域注释逐项修改。编号和位置仅用于定位，不要把框线、编号或注释文字画进结果图。',
        ...notes.map(
          (text, at) => `注释 #${at + 1}（目标位置：主体内容中间、中部；左 33%、上 42%、宽 60%、高 20%）：${text}`,
        ),
        '除蒙版允许修改的区域外，其余像素、构图、商品身份、文字和颜色必须保持不变。',
        '只重绘指定区域，修复瑕疵并保持商品身份、结构和真实材质。',
      ].join('\n\n');
      return renderImage({ ...edit, prompt, mask: await maskOf('M10 10h280v380h-280z') });
    };
    const [before, after] = await Promise.all([packshot, await order('把杯子换成哑光深绿色')].map(readPixels));
    const [red = 0, green = 0, blue = 0] = after!.at(140, 140);
    expect(green - Math.max(red, blue)).toBeGreaterThan(20);
    // This point of the backdrop lies inside the free region, so it stays the same because the
    // wish concerns the cup and not because the mask protects it.
    expect(after!.at(30, 30)).toEqual(before!.at(30, 30));
    expect(Math.min(...after!.at(140, 210))).toBeGreaterThan(230); // the white label
    await expect(order('给杯子加上盖子')).rejects.toThrow('本次不会扣费');
    await expect(order('背景透明')).rejects.toThrow('删去区域注释'); // or the rest would stay opaque
    // every region would get the same edit
    await expect(order('去掉标签', '把杯子换成深绿色')).rejects.toThrow('本次不会扣费');
    await expect(order('把杯子换成红色', '把杯子换成深绿色')).rejects.toThrow('本次不会扣费');
    // Two removals can share one edit, so this pair goes through.
    await order('去掉标签', '删除划痕');
  });

  test('takes nothing for an empty picture', async () => {
    // The picture has the right size but is transparent throughout, so there is nothing in it to
    // edit.
    const source = await sharp({ create: { width: 300, height: 400, channels: 4, background: '#0000' } })
      .png()
      .toBuffer();
    await expect(renderImage({ ...edit, source, prompt: '更亮' })).rejects.toThrow('本次不会扣费');
  });

  // A row with purpose: undefined orders a new picture, the others an edit. JPEG has no alpha
  // channel, so the row that asks for it passes only if the answer comes in another type. Keeping
  // a transparent background leaves the packshot's opaque one as it is.
  test.each([
    { transparent: true, alpha: 0 },
    { prompt: '透明背景', alpha: 0 },
    { prompt: '抠图，背景透明', alpha: 0 },
    { prompt: '去掉白底，换成透明背景', alpha: 0 },
    { prompt: '只写透明背景四个字', purpose: undefined, presetId: 'scene', alpha: 0 }, // as a refusal says
    { prompt: '透明底', purpose: undefined, presetId: 'white-main', format: 'jpeg', alpha: 0 },
    { prompt: '不要透明背景，要白底', alpha: 255 },
    { prompt: '透明玻璃杯，白色背景', purpose: undefined, alpha: 255 },
    { prompt: '透明底的杯子，放在木桌上', purpose: undefined, alpha: 255 },
    { prompt: '保持透明背景，更亮', alpha: 255 },
  ] as const)('makes the background transparent where that is asked: $prompt', async ({ alpha, ...wish }) => {
    // The first row sets just the flag and has no prompt, hence the empty fallback.
    const prompt = `${wish.prompt ?? ''}\n\n${retouch}`;
    // The area of 300 × 400 gives new pictures the size of the edits, so both points suit every
    // row: one in the corner, one on the product. The joined prompt comes last to replace the bare
    // one of the row.
    const picture = await readPixels(await renderImage({ ...edit, area: 300 * 400, ...wish, prompt }));
    expect([picture.at(10, 10)[3], picture.at(140, 140)[3]]).toEqual([alpha, 255]);
  });

  test('leaves a soft shadow one in other light', async () => {
    // Black at half opacity, as a shadow in a cut-out would be. More light must neither turn it
    // grey nor change its alpha of 128.
    const create = { width: 300, height: 400, channels: 4, background: '#00000080' } as const;
    const source = await sharp({ create }).png().toBuffer();
    const picture = await readPixels(await renderImage({ ...edit, source, prompt: '更亮' }));
    expect(picture.at(10, 100)).toEqual([0, 0, 0, 128]); // where the light comes from
  });
});

test.each(['16:9', '1:2'])('extending to %s keeps the source whole and unscaled', async (aspectRatio) => {
  const [before, after] = await Promise.all(
    [packshot, await renderImage({ ...request, purpose: 'ratio_outpaint', aspectRatio })].map(readPixels),
  );
  const [across, down] = aspectRatio.split(':').map(Number);
  // Multiplying crosswise compares the ratios in whole numbers, so a size that is one pixel off
  // fails.
  expect(after!.width * down!).toBe(after!.height * across!);
  // The source sits in the middle, and an odd remainder is rounded down: in a picture of 720 × 405
  // it would start at 210, 2.
  const [left, top] = [(after!.width - 300) >> 1, (after!.height - 400) >> 1];
  // The four corners show that nothing is cut off or scaled, and the fifth point lies on the
  // label.
  for (const [x, y] of [
    [0, 0],
    [299, 0],
    [0, 399],
    [299, 399],
    [140, 210],
  ] as const) {
    expect(after!.at(left + x, top + y)).toEqual(before!.at(x, y));
  }
});
