/*
 * Offers the controls for image layers. Adding a picture is possible whatever layer is active,
 * while turning, flipping and perspective appear only for an active image. Changes go to
 * updateActiveImageLayer as the changed fields plus a key that names the kind of change.
 */
import { FlipHorizontal2, ImagePlus, RotateCw, Square, VectorSquare } from 'lucide-react';
import { Button } from '../../../ui/Button.tsx';
import { activeLayerOf } from '../activeLayerOf.ts';
import { isEditorIdle } from '../isEditorIdle.ts';
import optionStyles from '../screen/options.module.css';
import { SliderField } from '../screen/SliderField.tsx';
import { useEditor, useEditorState } from '../useEditor.ts';

export function ImageOptions() {
  const { imageLayers } = useEditor();
  const isIdle = useEditorState(isEditorIdle);
  return (
    <div className={optionStyles.options}>
      <ActiveImageOptions />
      <Button icon={ImagePlus} disabled={!isIdle} onClick={() => void imageLayers.pickOverlayImage()}>
        继续添加图片
      </Button>
      <p className="quiet">拖动图片移动，拖四角缩放；四角透视可让图片贴合倾斜的平面。</p>
    </div>
  );
}

function ActiveImageOptions() {
  const { imageLayers } = useEditor();
  const { layer, isIdle } = useEditorState((state) => {
    const active = activeLayerOf(state.document);
    // Other kinds of layer become null here, which hides the controls below and lets them read
    // image fields without further checks.
    return { layer: active?.kind === 'image' ? active : null, isIdle: isEditorIdle(state) };
  });
  if (!layer) return null;
  // Called without its object from here on, so it must not rely on this.
  const { updateActiveImageLayer } = imageLayers;
  const { rotation, flipX, perspective, locked } = layer;
  // The angle slider is off while a perspective is set, and also for a locked layer.
  const canTurn = isIdle && !locked && !perspective;
  // The quarter turn below adds 90 and wraps the result into the slider's range: 0 gives 270 - 180
  // = 90, 90 gives 0 - 180 = -180, and -90 gives 180 - 180 = 0. It starts from the exact rotation;
  // rounding is only for the slider's display.
  return (
    <>
      <SliderField
        label="旋转角度"
        value={Math.round(rotation)}
        min={-180}
        max={180}
        valueLabel={`${Math.round(rotation)}°`}
        disabled={!canTurn}
        onChange={(angle) => updateActiveImageLayer({ rotation: angle }, 'rotation')}
      />
      <div className={optionStyles.pair}>
        <Button
          icon={FlipHorizontal2}
          disabled={!isIdle}
          onClick={() => updateActiveImageLayer({ flipX: !flipX }, 'flip-x')}
        >
          水平翻转
        </Button>
        <Button
          icon={RotateCw}
          disabled={!isIdle || Boolean(perspective)}
          onClick={() => updateActiveImageLayer({ rotation: ((rotation + 270) % 360) - 180 }, 'rotate-90')}
        >
          旋转 90°
        </Button>
        <Button icon={VectorSquare} disabled={!isIdle || locked} onClick={imageLayers.startPerspective}>
          四角透视
        </Button>
        <Button icon={Square} disabled={!isIdle || locked || !perspective} onClick={imageLayers.resetPerspective}>
          恢复矩形
        </Button>
      </div>
    </>
  );
}
