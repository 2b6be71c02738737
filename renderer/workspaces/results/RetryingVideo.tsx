import { type ComponentProps, useEffect, useEffectEvent, useRef, useState } from 'react';
import { clamp } from '../../../shared/clamp.ts';

export const mediaRetryLimit = 2;
const firstPatience = 1800;
const laterPatience = 2800;

export function withMediaRetryParam(source: string, attempt: number): string {
  if (attempt <= 0) return source;
  return `${source}${source.includes('?') ? '&' : '?'}media-retry=${attempt}`;
}

interface RetryingVideoProps extends Omit<ComponentProps<'video'>, 'src'> {
  source: string;
  /** Shows a frame while the video stands still. */
  seekPreviewFrame?: boolean;
  onReady?: () => void;
  onPermanentError?: () => void;
}

/** A video whose file may still be on its way: it is loaded again twice before it counts as broken. */
export function RetryingVideo({ source, ...props }: RetryingVideoProps) {
  return <Attempts key={source} source={source} {...props} />;
}

function Attempts({
  source,
  seekPreviewFrame = false,
  preload = 'auto',
  onReady,
  onPermanentError,
  ...props
}: RetryingVideoProps) {
  const videoRef = useRef<HTMLVideoElement>(null);
  const [attempt, setAttempt] = useState(0);
  const [isLoaded, setIsLoaded] = useState(false);
  /** Known at once: a failure may be noticed twice before the next drawing. */
  const isReported = useRef(false);
  const fail = () => {
    setIsLoaded(false);
    if (attempt < mediaRetryLimit) return setAttempt(attempt + 1);
    if (isReported.current) return;
    isReported.current = true;
    onPermanentError?.();
  };
  const check = useEffectEvent(() => {
    if ((videoRef.current?.readyState ?? 0) < HTMLMediaElement.HAVE_METADATA) fail();
  });
  useEffect(() => {
    if (isLoaded) return;
    const timer = setTimeout(() => check(), attempt === 0 ? firstPatience : laterPatience);
    return () => clearTimeout(timer);
  }, [attempt, isLoaded]);
  const finish = () => {
    setIsLoaded(true);
    isReported.current = false;
    const video = videoRef.current;
    if (video && seekPreviewFrame && Number.isFinite(video.duration) && video.duration > 0) {
      video.currentTime = clamp(video.duration / 20, 0.01, 0.05);
    }
    onReady?.();
  };
  const address = withMediaRetryParam(source, attempt);
  return (
    // oxlint-disable-next-line jsx-a11y/media-has-caption -- product videos have no speech
    <video
      key={address}
      ref={videoRef}
      src={address}
      preload={preload}
      playsInline
      {...props}
      onLoadedMetadata={finish}
      onLoadedData={finish}
      onError={fail}
    />
  );
}
