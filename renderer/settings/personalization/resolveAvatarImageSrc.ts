/*
 * Finds an image source for the chosen avatar: the given robot URL, the user's picture, or a
 * bundled SVG as a data URL.
 */
import leaf from '../../assets/avatar-leaf.svg?raw';
import orbit from '../../assets/avatar-orbit.svg?raw';
import sun from '../../assets/avatar-sun.svg?raw';
import { validatePersonalizationImage } from './personalizationImage.ts';
import type { PersonalizationPreferences } from './PersonalizationPreferences.ts';

const presets = { sun, leaf, orbit };

/** The picture of the account. */
export function resolveAvatarImageSrc(
  { avatar, avatarImage }: Pick<PersonalizationPreferences, 'avatar' | 'avatarImage'>,
  robotImageUrl: string,
): string {
  if (avatar === 'robot') return robotImageUrl;
  if (avatar === 'custom') return validatePersonalizationImage(avatarImage, 'avatar') || robotImageUrl;
  // The SVG goes in as text, so characters such as # must be encoded or they would cut the URL
  // short.
  return `data:image/svg+xml,${encodeURIComponent(presets[avatar].trim())}`;
}
