import { detectImageMimeType } from '../../../shared/imageFileValidation.ts';

export type PersonalizationImageKind = 'avatar' | 'background';

const maxLengths = { avatar: 200_000, background: 2_000_000 };
const imageDataUrl = /^data:(image\/(?:png|jpeg|webp));base64,([A-Za-z0-9+/]+={0,2})$/;

/** The last answer of each kind: the same long text is asked about with every drawing of the page. */
const remembered = { avatar: { value: '', answer: '' }, background: { value: '', answer: '' } };

/** The value itself when it is a picture that the appearance settings may hold, else an empty text. */
export function validatePersonalizationImage(value: unknown, kind: PersonalizationImageKind): string {
  if (typeof value !== 'string' || value.length > maxLengths[kind]) return '';
  if (remembered[kind].value !== value) remembered[kind] = { value, answer: isImageDataUrl(value) ? value : '' };
  return remembered[kind].answer;
}

function isImageDataUrl(value: string): boolean {
  const [, type, payload = ''] = imageDataUrl.exec(value) ?? [];
  if (!type || payload.length % 4 !== 0) return false;
  const start = Uint8Array.from(atob(payload.slice(0, 32)), (character) => character.charCodeAt(0));
  return detectImageMimeType(start) === type;
}
