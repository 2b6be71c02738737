import { useEffect, useState } from 'react';

const shownTime = 1600;

/** Copies a text, and says for a moment what came of it: the system may refuse. */
export function useCopy(onRefused?: () => void): {
  outcome: '' | '已复制' | '复制失败';
  copy: (text: string) => void;
} {
  const [outcome, setOutcome] = useState<'' | '已复制' | '复制失败'>('');
  useEffect(() => {
    if (!outcome) return;
    const timer = setTimeout(() => setOutcome(''), shownTime);
    return () => clearTimeout(timer);
  }, [outcome]);
  const copy = (text: string): void => {
    navigator.clipboard.writeText(text).then(
      () => setOutcome('已复制'),
      () => {
        setOutcome('复制失败');
        onRefused?.();
      },
    );
  };
  return { outcome, copy };
}
