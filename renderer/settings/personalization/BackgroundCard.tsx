/*
 * Offers the workspace's backgrounds: the ready-made moods, a picture of the user's own, and
 * sliders for opacity and blur. A picked file goes to `pictureImport`, while the other changes go
 * to `onChange` as patches. The picture is held apart from the choice of background, so choosing a
 * mood doesn't discard it.
 */
import { Image as ImageIcon, ImagePlus } from 'lucide-react';
import { useRef } from 'react';
import { Button } from '../../ui/Button.tsx';
import styles from './BackgroundCard.module.css';
import { LookOptions } from './LookOptions.tsx';
import { PersonalizationCard } from './PersonalizationCard.ts';
import type { PersonalizationPreferences } from './PersonalizationPreferences.ts';
import { backgroundOptions } from './personalizationOptions.ts';
import { PersonalizationRangeField } from './PersonalizationRangeField.tsx';
import { PictureFileInput } from './PictureFileInput.tsx';
import type { PictureImport } from './usePictureImport.ts';

interface BackgroundCardProps {
  preferences: PersonalizationPreferences;
  pictureImport: PictureImport;
  onChange: (patch: Partial<PersonalizationPreferences>) => void;
}

export function BackgroundCard({ preferences, pictureImport, onChange }: BackgroundCardProps) {
  const { background, backgroundImage, backgroundOpacity, backgroundBlur } = preferences;
  const inputRef = useRef<HTMLInputElement>(null);
  // Serves both the tile and the button below; the file input is reached through the ref.
  const pickFile = (): void => inputRef.current?.click();
  // Opacity and blur have nothing to act on without a background, so their sliders lock but keep
  // their values.
  const isPlain = background === 'none';
  const moods = backgroundOptions.map((option) => ({
    ...option,
    preview: <span className={styles.backdrop} data-look={option.value} />,
  }));
  // `as const` keeps the type of `value` at 'custom'; widened to a string it would not fit the
  // preferences' `background`.
  const ownPicture = {
    value: 'custom',
    label: pictureImport.isBusy ? '正在处理…' : '自定义图片',
    hint: backgroundImage ? '你的专属风景' : '从本机选择',
    disabled: pictureImport.isBusy,
    preview: backgroundImage ? (
      <span className={styles.backdrop} style={{ backgroundImage: `url(${backgroundImage})` }} />
    ) : (
      <span className={styles.backdrop}>
        <ImagePlus size={16} aria-hidden />
      </span>
    ),
  } as const;
  // Opacity is stored as a fraction and shown in percent: 0.29 times 100 gives 28.999999999999996,
  // which rounding makes 29, and committing 29 stores 0.29 again. Blur is passed on unchanged.
  // Removing the picture also sets the background to `none`, even if a mood was showing.
  return (
    <PersonalizationCard
      icon={ImageIcon}
      title="工作台背景"
      description="为界面添一点氛围，不会改变生成的图片和导出内容。"
    >
      <LookOptions
        label="工作台背景"
        value={background}
        options={[...moods, ownPicture]}
        onChange={(value) => {
          // Without a picture `custom` is not stored but opens the file dialog; the background
          // changes only when the import has delivered one.
          if (value === 'custom' && !backgroundImage) pickFile();
          else onChange({ background: value });
        }}
      />
      <PersonalizationRangeField
        kind="opacity"
        value={Math.round(backgroundOpacity * 100)}
        disabled={isPlain}
        onCommit={(value) => onChange({ backgroundOpacity: value / 100 })}
      />
      <PersonalizationRangeField
        kind="blur"
        value={backgroundBlur}
        disabled={isPlain}
        onCommit={(value) => onChange({ backgroundBlur: value })}
      />
      <div className={styles.buttons}>
        <PictureFileInput ref={inputRef} label="选择背景图片" onPick={(file) => void pictureImport.start(file)} />
        <Button size="small" disabled={pictureImport.isBusy} onClick={pickFile}>
          {backgroundImage ? '更换背景图' : '上传背景图'}
        </Button>
        {backgroundImage && (
          <Button size="small" variant="plain" onClick={() => onChange({ background: 'none', backgroundImage: '' })}>
            移除自定义背景
          </Button>
        )}
        <small>仅保存在当前设备</small>
      </div>
    </PersonalizationCard>
  );
}
