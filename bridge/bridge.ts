/*
 * Stacks the saved-items layer over the history layer over the raw messaging, then publishes the
 * resulting API as a global that cannot be reassigned.
 */
import { createPageMessaging } from '../platform/page/createPageMessaging.ts';
import { createLensmoraApi } from './createLensmoraApi.ts';
import { keepSavedItems } from './keepSavedItems.ts';
import { rememberHistory } from './rememberHistory.ts';

const lensmoraApi = createLensmoraApi(keepSavedItems(rememberHistory(createPageMessaging())));
Object.defineProperty(globalThis, 'lensmora', { value: lensmoraApi, enumerable: true });
