import { createPageMessaging } from '../platform/page/createPageMessaging.ts';
import { createLensmoraApi } from './createLensmoraApi.ts';
import { rememberHistory } from './rememberHistory.ts';
import { rememberWorkspace } from './rememberWorkspace.ts';

const lensmoraApi = createLensmoraApi(rememberWorkspace(rememberHistory(createPageMessaging())));
Object.defineProperty(globalThis, 'lensmora', { value: lensmoraApi, enumerable: true });
