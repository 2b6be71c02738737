const versionPattern = /^\d+\.\d+\.\d+(?:[-+][\dA-Za-z.-]+)?$/;

/** Names the version that the manual belongs to, as far as it is known. */
export function formatTutorialVersionBadge(version?: string): string {
  const number = version?.trim().replace(/^v/i, '') ?? '';
  return versionPattern.test(number) ? `适用于 v${number}` : '适用于当前工作台';
}
