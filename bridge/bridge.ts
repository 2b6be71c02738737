import { createPageMessaging } from '../platform/page/createPageMessaging.ts';
import { createLensmoraApi } from './createLensmoraApi.ts';

Object.defineProperty(globalThis, 'lensmora', { value: createLensmoraApi(createPageMessaging()), enumerable: true });
