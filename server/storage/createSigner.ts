/*
 * Signs texts with a keyed SHA-256 digest in base64url; checking computes the digest afresh, so no
 * signature has to be stored.
 */
import { createHmac, timingSafeEqual } from 'node:crypto';

export interface Signer {
  sign(text: string): string;
  verify(text: string, signature: string): boolean;
}

/** Signatures of one purpose can't stand in for those of another. */
export function createSigner(secret: string, purpose: string): Signer {
  const digest = (text: string): Buffer => createHmac('sha256', secret).update(`${purpose}\n${text}`).digest();
  return {
    sign: (text) => digest(text).toString('base64url'),
    verify: (text, signature) => {
      const given = Buffer.from(signature, 'base64url');
      const expected = digest(text);
      // `timingSafeEqual` throws when the lengths differ, so a signature of another length must be
      // turned down first.
      return given.length === expected.length && timingSafeEqual(given, expected);
    },
  };
}
