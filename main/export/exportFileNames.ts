import { randomBytes } from 'node:crypto';
import type { ExportFilePreferences } from '../../shared/records/library.ts';
import { fitFileName } from '../../shared/node/fitFileName.ts';

/** Fixed parts of a name. A batch passes one moment for all its files. */
export interface ExportIdentity {
  now?: Date;
  /** The first number to try. */
  sequence?: number;
  randomPart?: string;
}

/** One file to create. */
export interface ExportTarget {
  exportDirectory: string;
  /** The name of the source; its extension is dropped. */
  originalName?: string;
  /** The template, preset or kind of export. */
  templateName?: string;
  extension: string;
  /** Without them the name carries the time and a random part instead of a number. */
  filePreferences?: ExportFilePreferences;
  identity?: ExportIdentity;
}

/** Without letters and digits that look alike. */
const randomAlphabet = 'ABCDEFGHJKLMNPQRSTUVWXYZ23456789';
/** What no system, or not every one, takes in a file name. */
export const forbiddenCharacters = /[<>:"/\\|?*\p{Cc}]+/gu;

/** Source, template, date and number, in the user's order. */
export function buildConfiguredExportName(target: ExportTarget, date: string, sequence: number): string {
  const number = String(sequence).padStart(2, '0');
  return target.filePreferences?.namingPattern === 'date-source-template-sequence'
    ? buildName(target, (source, template) => [date, source, template, number])
    : buildName(target, (source, template) => [source, template, date, number]);
}

/** A name that no other export takes: it ends in `mark`, the time and a random part. */
export function buildUniqueExportName(target: ExportTarget, mark: string): string {
  return buildName(target, (source, template) => [source, template, mark]);
}

/** Time and random part of a name. */
export function createExportMark({ now = new Date(), randomPart = '' }: ExportIdentity = {}): string {
  return `${formatExportTimestamp(now)}_${sanitizeRandomPart(randomPart) || createRandomPart(6)}`;
}

function buildName(target: ExportTarget, arrange: (source: string, template: string) => string[]): string {
  const template = sanitizeExportNamePart(target.templateName, '导出', 48);
  return fitFileName(
    sanitizeExportNamePart(toFileName(target.originalName), '图片'),
    (source) => `${arrange(source, template).join('_')}.${sanitizeExtension(target.extension)}`,
  );
}

const fileEnding = /\.(?:png|jpe?g|webp|gif|bmp|avif|heic|tiff?|svg|psd|mp4|mov|webm|zip)$/i;

/** So that only a file's ending is dropped, once: "保温杯 v2.0" is a whole name, and "A12.red" another than "A12.blue". */
const toFileName = (name = ''): string => (name && !fileEnding.test(name) ? `${name}.png` : name);

/** Whatever looks like an ending is dropped. `maximumLength` counts characters, never half ones. */
export function sanitizeExportNamePart(text: string | undefined, fallback: string, maximumLength = 72): string {
  const name = (text ?? '')
    .replace(/\.[a-z\d]{1,10}$/i, '')
    .normalize('NFC')
    .replace(forbiddenCharacters, '-')
    .replace(/\s+/g, '-')
    .replace(/[-_]{2,}/g, '-')
    .replace(/^[.\s_-]+|[.\s_-]+$/g, '');
  return Array.from(name || fallback)
    .slice(0, maximumLength)
    .join('');
}

export function sanitizeExtension(extension: string): string {
  return extension.toLowerCase().replace(/[^a-z\d]/g, '') || 'png';
}

function sanitizeRandomPart(text: string): string {
  return text
    .toUpperCase()
    .replace(/[^A-Z\d]/g, '')
    .slice(0, 8);
}

function createRandomPart(length: number): string {
  return Array.from(randomBytes(length), (byte) => randomAlphabet[byte % randomAlphabet.length]).join('');
}

/** YYYYMMDD_HHMMSS_mmm in local time. */
export function formatExportTimestamp(time: Date): string {
  const clock = [time.getHours(), time.getMinutes(), time.getSeconds()].map((part) => pad(part)).join('');
  return `${formatExportDate(time)}_${clock}_${pad(time.getMilliseconds(), 3)}`;
}

/** YYYYMMDD in local time. */
export function formatExportDate(time: Date): string {
  return `${pad(time.getFullYear(), 4)}${pad(time.getMonth() + 1)}${pad(time.getDate())}`;
}

function pad(value: number, length = 2): string {
  return String(value).padStart(length, '0');
}
