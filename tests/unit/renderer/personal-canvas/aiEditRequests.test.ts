/*
 * Follows an AI edit from the notes on a picture to the result that is put back: the ratio to
 * order, the size and losses to announce, the prompt, the mask and the place of the result. Rects
 * are in picture pixels until they are clipped, and then count from the corner of the part that is
 * sent. The prompts are Chinese, so the tests compare exact wording where position or identity
 * matters and fragments elsewhere.
 */
import { describe, expect, test } from 'vitest';
import {
  annotationsToSelection,
  clipAnnotationsToRect,
  growAnnotationRect,
  selectionToAiMask,
} from '../../../../renderer/personal-canvas/editor/ai-edit/annotationRegions.ts';
import {
  buildAiEditPrompt,
  describeReferenceBoard,
} from '../../../../renderer/personal-canvas/editor/ai-edit/buildAiEditPrompt.ts';
import { foreseeAiResult } from '../../../../renderer/personal-canvas/editor/ai-edit/foreseeAiResult.ts';
import type { AiEditAttachment } from '../../../../renderer/personal-canvas/editor/editorProps.ts';
import type { CanvasAiEditQuote } from '../../../../shared/records/canvas.ts';
import { fitRectToAspect } from '../../../../renderer/personal-canvas/editor/ai-edit/fitRectToAspect.ts';
import { formatAspectRatio } from '../../../../renderer/personal-canvas/editor/ai-edit/formatAspectRatio.ts';
import { nearestAiEditAspectRatio } from '../../../../renderer/personal-canvas/editor/ai-edit/nearestAiEditAspectRatio.ts';

const rect = (x: number, y: number, width: number, height: number) => ({ x, y, width, height });

// 1000 / 1180 is 0.847, about 6% from 4:5, and is accepted. 900 / 1000 is more than 10% from both
// 4:5 and 1:1 and gets no ratio, as do empty and infinite sizes.
test.each([
  [1000, 1180, '4:5'],
  [900, 1000, null],
  [1536, 1152, '4:3'],
  [0, 100, null],
  [Infinity, 100, null],
])('a picture of %d × %d is ordered as %s', (width, height, ratio) => {
  expect(nearestAiEditAspectRatio(width, height)).toBe(ratio);
});

// At 4:5 a height of 1180 leaves a width of 944, so (1000 - 944) / 2 = 28 pixels go on either
// side. In the last row the size follows what was sent, 2000 × 16 / 9 = 3556, but the loss is told
// in pixels of the original: (8000 - 7111) / 2 = 444.
test.each([
  ['as it was sent', [6000, 4000], [6000, 4000], '3:2', [6000, 4000], []],
  ['without its edges', [1000, 1180], [1000, 1180], '4:5', [944, 1180], ['左右两边各约 28px']],
  [
    'as small as it was sent',
    [8000, 4000],
    [4000, 2000],
    '16:9',
    [3556, 2000],
    ['8000 × 4000 模糊', '左右两边各约 444px'],
  ],
] as const)('a picture is said to come back %s', (_, [width, height], sent, aspectRatio, size, warnings) => {
  // The casts supply just the fields given here. The crop's offset of 7 and 9 must have no effect
  // on the size.
  const foreseen = foreseeAiResult({
    quote: { aspectRatio } as CanvasAiEditQuote,
    attachment: { crop: rect(7, 9, width, height) } as AiEditAttachment,
    sentSize: { width: sent[0], height: sent[1] },
  });
  expect(foreseen).toEqual({
    size: { width: size[0], height: size[1] },
    warnings: warnings.map((warning) => expect.stringContaining(warning)),
  });
});

test('a ratio is shown by its name, or reduced', () => {
  // 1536 and 1024 share the divisor 512, which leaves 3:2. A given name wins over the sizes and is
  // trimmed.
  expect([formatAspectRatio(1536, 1024), formatAspectRatio(1, 1, ' 4:5 ')]).toEqual(['3:2', '4:5']);
});

describe('the request', () => {
  const whole = rect(0, 0, 100, 100);
  // Puts the centre of a small note at the point and cuts the words for its position out of the
  // prompt. If the prompt's wording changes so that the pattern finds nothing, the lookup throws
  // instead of returning undefined.
  const place = (x: number, y: number): string =>
    /主体内容(.*?)；/.exec(
      buildAiEditPrompt('', [{ text: '删除', rect: rect(x - 5, y - 5, 10, 10) }], 100, 100, whole),
    )![1]!;

  test('is the overall wish alone without notes', () => {
    expect(buildAiEditPrompt('  更亮  ', [], 100, 100, whole)).toBe('更亮');
  });

  test('names the region, and whom it concerns', () => {
    const notes = [
      { text: '换成绿叶', rect: rect(50, 0, 25, 100) },
      { text: '衣服改成红色', rect: rect(0, 0, 200, 100) },
    ];
    // Blank lines separate the parts, and the second part is skipped here. The identity rule
    // follows its note after a single line break, so it stays in the same part as the note about
    // clothes; the note about leaves gets none.
    const [overall, , first, second, last] = buildAiEditPrompt('更亮', notes, 400, 300, rect(0, 0, 400, 300)).split(
      '\n\n',
    );
    expect(overall).toBe('更亮');
    expect(first).toBe('注释 #1（目标位置：主体内容最左侧、上半部；左 12.5%、上 0%、宽 6.3%、高 33.3%）：换成绿叶');
    expect(second).toMatch(/^注释 #2.*：衣服改成红色\n目标身份约束：/);
    expect(last).toMatch(/^除蒙版允许修改的区域外/);
  });

  // The limits differ by direction: the right begins at 62 across, but the lower half only after
  // 67 down.
  test.each([
    [38, 38, '最左侧、上半部'],
    [39, 39, '中间、中部'],
    [62, 67, '最右侧、中部'],
    [61, 68, '中间、下半部'],
  ])('calls %d, %d %s', (x, y, words) => expect(place(x, y)).toBe(words));

  test('says which reference belongs to which note', () => {
    expect(describeReferenceBoard([2, 5]).split('\n\n').slice(1)).toEqual([
      '参考板第 1 格（REF #2）只对应画布注释 #2。',
      '参考板第 2 格（REF #5）只对应画布注释 #5。',
    ]);
  });
});

describe('regions', () => {
  test('grow a little, inside the picture', () => {
    // A side of 20 grows by 6 at each end and one of 1000 by 32, so the margin isn't proportional.
    // Here the left edge would be -4 and the lower one 76, and both stop at the border.
    expect(growAnnotationRect(rect(2, 50, 20, 20), { width: 100, height: 74 })).toEqual(rect(0, 44, 28, 30));
    expect(growAnnotationRect(rect(500, 500, 1000, 1000), { width: 4000, height: 4000 })).toEqual(
      rect(468, 468, 1064, 1064),
    );
  });

  test('are cut to the picture that is sent', () => {
    const notes = [{ rect: rect(90, 90, 20, 20) }, { rect: rect(200, 0, 10, 10) }];
    // The first note overlaps from x = 100 to 110 and y = 90 to 110, counted from the corner at
    // 100, 80. The second one lies outside and is dropped.
    expect(clipAnnotationsToRect(notes, rect(100, 80, 50, 50))).toEqual([{ rect: rect(0, 10, 10, 20) }]);
  });

  test('are clear in the mask, and everything else is not', () => {
    const notes = [{ rect: rect(20, 20, 20, 20) }, { rect: rect(60, 20, 20, 20) }];
    const frame = { width: 100, height: 60, proxyWidth: 100, proxyHeight: 60 };
    const mask = selectionToAiMask(annotationsToSelection(notes, frame, 0)!, rect(10, 0, 90, 60));
    // Reads alpha in row 30. The mask begins at x = 10 of the picture, hence the subtraction.
    const alpha = (x: number): number => mask.data[(30 * mask.width + x - 10) * 4 + 3]!;
    // Alpha 0 marks what may change. The first note covers 20 to 39 and is cleared from 14 to 45,
    // so the margin of 6 is included, and the gap between the two notes stays opaque.
    expect([13, 14, 45, 46, 53, 54, 85, 86].map(alpha)).toEqual([255, 0, 0, 255, 255, 0, 0, 255]);
    expect(annotationsToSelection([], frame)).toBeNull();
  });
});

// The largest rect of the result's ratio is centred in the sent one: a square in 200 × 100 is 100
// wide and starts at 60 + 50 = 110.
test.each([
  [1024, 1024, rect(110, 20, 100, 100)],
  [2048, 512, rect(60, 45, 200, 50)],
  [1000, 500, rect(60, 20, 200, 100)],
])('a result of %d × %d lies in the middle of what was sent', (width, height, place) => {
  expect(fitRectToAspect(rect(60, 20, 200, 100), width, height)).toEqual(place);
});
