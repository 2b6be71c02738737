import { ImageOff } from 'lucide-react';
import { type ComponentProps, useState } from 'react';
import { LOCAL_ONLY_PREFIX } from '../../shared/localOnlyPaths.ts';
import { chooseSmallCopy } from './chooseSmallCopy.ts';
import { classNames } from './classNames.ts';
import styles from './Picture.module.css';
import { PrivateImage } from './PrivateImage.tsx';

interface PictureProps extends ComponentProps<'img'> {
  src: string;
  alt: string;
  /** `cover` only for thumbnails up to 60 px. */
  fit?: 'contain' | 'cover';
  /** For pictures with transparent parts. */
  isCheckered?: boolean;
  /** Where each pixel is looked at, or the natural size is asked for: no small copy will do. */
  isWhole?: boolean | undefined;
}

const localOnlyMark = encodeURIComponent(LOCAL_ONLY_PREFIX);

/** React doesn't hear of a picture that came before its page was shown. */
function tellLoaded(stage: HTMLElement | null): void {
  const picture = stage?.querySelector('img');
  if (picture?.complete && picture.naturalWidth > 0) picture.dispatchEvent(new Event('load'));
}

/**
 * A picture on its stage: a soft area until it has loaded, its name when it is missing, and a word when it stayed on
 * another computer. Its place never changes.
 */
export function Picture(allProps: PictureProps) {
  const { fit = 'contain', isCheckered, isWhole, className, alt, onLoad, onError, ...props } = allProps;
  const { src } = props;
  const [outcome, setOutcome] = useState({ src: '', hasLoaded: false });
  const hasLoaded = outcome.src === src && outcome.hasLoaded;
  const isElsewhere = src.includes(localOnlyMark);
  const isMissing = isElsewhere || (outcome.src === src && !outcome.hasLoaded);
  const name = isElsewhere ? '图片在另一台电脑上' : alt;
  return (
    <span
      ref={tellLoaded}
      title={isMissing ? name : undefined}
      className={classNames(
        styles.stage,
        !hasLoaded && !isMissing && styles.loading,
        isCheckered && styles.checkered,
        className,
      )}
    >
      {!hasLoaded && !isMissing && <span aria-hidden className={styles.shimmer} />}
      {isMissing && (
        <span aria-hidden={!isElsewhere} className={styles.missing}>
          <ImageOff size={20} aria-hidden />
          <span className="one-line">{name}</span>
        </span>
      )}
      {/* Stays when it can't be shown: its name is still that of a picture. */}
      {!isElsewhere && (
        <PrivateImage
          {...(!isWhole && chooseSmallCopy(src))}
          {...props}
          alt={alt}
          className={styles[fit]}
          onLoad={(event) => {
            setOutcome({ src, hasLoaded: true });
            onLoad?.(event);
          }}
          onError={(event) => {
            setOutcome({ src, hasLoaded: false });
            onError?.(event);
          }}
        />
      )}
    </span>
  );
}
