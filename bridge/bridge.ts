import { createPageMessaging } from '../platform/page/createPageMessaging.ts';
import { createLensmoraApi } from './createLensmoraApi.ts';

const lensmoraApi = createLensmoraApi(createPageMessaging());
Object.defineProperty(globalThis, 'lensmora', { value: lensmoraApi, enumerable: true });
