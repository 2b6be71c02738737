/*
 * Gives the page its messaging object as `shell`, which scripts cannot reassign.
 */
import { createPageMessaging } from '../../../../platform/page/createPageMessaging.ts';

Object.defineProperty(globalThis, 'shell', { value: createPageMessaging() });
