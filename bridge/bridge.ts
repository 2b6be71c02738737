import { createPageMessaging } from '../platform/page/createPageMessaging.ts';
import { createLensmoraApi } from './createLensmoraApi.ts';
import { keepSavedLists } from './keepSavedLists.ts';
import { rememberHistory } from './rememberHistory.ts';

const lensmoraApi = createLensmoraApi(keepSavedLists(rememberHistory(createPageMessaging())));
Object.defineProperty(globalThis, 'lensmora', { value: lensmoraApi, enumerable: true });
