/*
 * Turns a password into a salt and a scrypt key, joined by a dot that base64url text can't
 * contain, and later derives the key again to compare.
 */
import { randomBytes, scrypt, timingSafeEqual } from 'node:crypto';
import { promisify } from 'node:util';

const derive = promisify<string, Buffer, number, Buffer>(scrypt);
const keyLength = 32;

export async function hashPassword(password: string): Promise<string> {
  const salt = randomBytes(16);
  const key = await derive(password, salt, keyLength);
  return `${salt.toString('base64url')}.${key.toString('base64url')}`;
}

/** Takes as long without a stored password, so that time doesn't tell which accounts exist. */
export async function checkPassword(password: string, stored: string | undefined): Promise<boolean> {
  const [salt = '', key = ''] = (stored ?? `${randomBytes(16).toString('base64url')}.`).split('.');
  const given = await derive(password, Buffer.from(salt, 'base64url'), keyLength);
  const expected = Buffer.from(key, 'base64url');
  // timingSafeEqual throws on unequal lengths, so these come first; without a stored key the
  // lengths differ.
  return given.length === expected.length && timingSafeEqual(given, expected);
}
