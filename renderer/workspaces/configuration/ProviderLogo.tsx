/**
 * Draws a provider as a short text mark looked up by its id, announced to screen readers as an
 * image with a label.
 */
export const providerMarks: Record<string, { mark: string; shortName: string; label: string }> = {
  aliyun: { mark: '百', shortName: 'Ali', label: '阿里百炼' },
  volcano: { mark: '火', shortName: 'Ark', label: '火山方舟' },
  tencent: { mark: '混', shortName: 'Hun', label: '腾讯混元' },
  'tovira-cloud': { mark: '云', shortName: 'Cloud', label: 'Tovira云端模型' },
};

export function ProviderLogo({ providerId, compact = false }: { providerId: string; compact?: boolean }) {
  const provider = providerMarks[providerId];
  // An id outside the table gives undefined, and then nothing is drawn.
  if (!provider) return null;
  return (
    <span role="img" aria-label={`${provider.label} Logo 占位`}>
      <strong>{provider.mark}</strong>
      {!compact && ` ${provider.shortName}`}
    </span>
  );
}
