/** The studio's own pictures that several screens show. */
export { default as appAvatarImageUrl } from './app-avatar.png';
export { default as workflowIllustrationUrl } from './workflow-illustration.webp';
export { default as emptyIllustrationUrl } from './empty-illustration.webp';
