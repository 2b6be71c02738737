/*
 * Edits the active text layer or, when the active layer is not a text, the style kept for the next
 * one. The controls for content and look read from whichever of the two applies, and report to
 * updateTextLayer with a key that names the kind of change. They don't say which of the two is
 * meant, so that choice is left to updateTextLayer. Position, width and rotation exist only for a
 * placed text and stay disabled without one.
 */
import { Plus } from 'lucide-react';
import { Button } from '../../../ui/Button.tsx';
import { Segments } from '../../../ui/Segments.tsx';
import { Select } from '../../../ui/Select.tsx';
import { TextArea } from '../../../ui/TextArea.tsx';
import { textFontOptions } from '../../engine/document/textStyles.ts';
import { activeLayerOf } from '../activeLayerOf.ts';
import { isEditorIdle } from '../isEditorIdle.ts';
import optionStyles from '../screen/options.module.css';
import { SliderField } from '../screen/SliderField.tsx';
import { useEditor, useEditorState, useElementRef } from '../useEditor.ts';
import { NumberField } from './NumberField.tsx';
import styles from './TextOptions.module.css';

/**
 * CSS falls back letter by letter, so characters that the chosen font lacks are drawn in the
 * page's own font.
 */
const withOwnLetters = (fontFamily: string): string => `${fontFamily}, var(--font)`;
/**
 * Shows each entry of the list in its own font. The value stays the bare family name, so the
 * fallback is used for display here and is not passed to updateTextLayer.
 */
const fonts = textFontOptions.map((font) => ({ ...font, style: { fontFamily: withOwnLetters(font.value) } }));
/**
 * These values are stored as the text's fontStyle, although the control is labelled as a weight.
 * Without "as const" they would widen to string.
 */
const weights = [
  { value: 'normal', label: '常规' },
  { value: 'bold', label: '粗体' },
] as const;
const alignments = [
  { value: 'left', label: '左' },
  { value: 'center', label: '中' },
  { value: 'right', label: '右' },
] as const;

/** Shows the active text, or the look of the next one. */
export function TextOptions() {
  const { textLayers } = useEditor();
  const { layer, nextStyle, size, isIdle } = useEditorState((state) => {
    const active = activeLayerOf(state.document);
    // The document's size sets the upper bounds of the number fields: X and the text width end at
    // its width, Y at its height.
    const { width, height } = state.document;
    return {
      layer: active?.kind === 'text' ? active : null,
      nextStyle: state.nextTextStyle,
      size: { width, height },
      isIdle: isEditorIdle(state),
    };
  });
  const { updateTextLayer } = textLayers;
  // Only fields that both kinds share may be read through style: text, font, size, colour, weight
  // and alignment. What belongs to a placed text is read from layer instead.
  const style = layer ?? nextStyle;
  // Stricter than isIdle, because a look can be chosen before there is a text, but a place can't.
  // With no layer, X, Y and width are shown empty and the rotation as 0.
  const canPlace = isIdle && layer !== null;
  return (
    <div className={optionStyles.options}>
      <TextArea
        ref={useElementRef('layerText')}
        aria-label="文字内容"
        rows={3}
        disabled={!isIdle}
        value={style.text}
        onChange={({ currentTarget }) => updateTextLayer({ text: currentTarget.value }, 'content')}
        onKeyDown={({ key, currentTarget }) => {
          // Only gives up the focus and takes nothing back: what was typed has already been
          // reported by onChange at each change.
          if (key === 'Escape') currentTarget.blur();
        }}
      />
      <div className={optionStyles.field}>
        <span>字体</span>
        <Select
          label="字体"
          disabled={!isIdle}
          value={style.fontFamily}
          options={fonts}
          style={{ fontFamily: withOwnLetters(style.fontFamily) }}
          onChange={(fontFamily) => updateTextLayer({ fontFamily }, 'font')}
        />
      </div>
      <SliderField
        label="字号"
        value={style.fontSize}
        min={12}
        max={400}
        valueLabel={`${style.fontSize}px`}
        disabled={!isIdle}
        onChange={(fontSize) => updateTextLayer({ fontSize }, 'font-size')}
      />
      <label className={styles.colour}>
        <span>文字颜色</span>
        <output>{style.fill.toUpperCase()}</output>
        <input
          type="color"
          aria-label="文字颜色"
          disabled={!isIdle}
          value={style.fill}
          onChange={({ currentTarget }) => updateTextLayer({ fill: currentTarget.value }, 'color')}
        />
      </label>
      <Segments
        label="字重"
        value={style.fontStyle}
        options={weights}
        disabled={!isIdle}
        onChange={(fontStyle) => updateTextLayer({ fontStyle }, 'weight')}
      />
      <Segments
        label="对齐"
        value={style.align}
        options={alignments}
        disabled={!isIdle}
        onChange={(align) => updateTextLayer({ align }, 'align')}
      />
      <div className={optionStyles.pair}>
        <NumberField
          label="X 位置"
          value={layer?.x}
          min={0}
          max={size.width}
          disabled={!canPlace}
          onChange={(x) => updateTextLayer({ x }, 'x')}
        />
        <NumberField
          label="Y 位置"
          value={layer?.y}
          min={0}
          max={size.height}
          disabled={!canPlace}
          onChange={(y) => updateTextLayer({ y }, 'y')}
        />
      </div>
      <NumberField
        label="文本宽度"
        value={layer?.width}
        min={40}
        max={size.width}
        disabled={!canPlace}
        onChange={(width) => updateTextLayer({ width }, 'width')}
      />
      <SliderField
        label="旋转角度"
        value={Math.round(layer?.rotation ?? 0)}
        min={-180}
        max={180}
        valueLabel={`${Math.round(layer?.rotation ?? 0)}°`}
        disabled={!canPlace}
        onChange={(rotation) => updateTextLayer({ rotation }, 'rotation')}
      />
      <Button icon={Plus} disabled={!isIdle} onClick={() => textLayers.addTextLayer()}>
        添加到画布中央
      </Button>
      <p className="quiet">也可以直接在图片上单击要放文字的位置；拖动文字移动，拖四角缩放。</p>
    </div>
  );
}
