export type PersonalizationImageKind = 'avatar' | 'background';

const maxLengths = { avatar: 200_000, background: 2_000_000 };
const signatures = {
  png: (head: string) => head.startsWith('\x89PNG\r\n\x1a\n'),
  jpeg: (head: string) => head.startsWith('\xff\xd8\xff'),
  webp: (head: string) => head.startsWith('RIFF') && head.startsWith('WEBP', 8),
};
const imageDataUrl = /^data:image\/(png|jpeg|webp);base64,([A-Za-z0-9+/]+={0,2})$/;

/** The last answer of each kind: the same long text is asked about with every drawing of the page. */
const remembered = { avatar: { value: '', answer: '' }, background: { value: '', answer: '' } };

/** The value itself when it is a picture that the appearance settings may hold, else an empty text. */
export function validatePersonalizationImage(value: unknown, kind: PersonalizationImageKind): string {
  if (typeof value !== 'string' || value.length > maxLengths[kind]) return '';
  if (remembered[kind].value !== value) remembered[kind] = { value, answer: isImageDataUrl(value) ? value : '' };
  return remembered[kind].answer;
}

function isImageDataUrl(value: string): boolean {
  const [, format, payload = ''] = imageDataUrl.exec(value) ?? [];
  if (!format || payload.length % 4 !== 0) return false;
  return signatures[format as keyof typeof signatures](atob(payload.slice(0, 32)));
}
