import type { LensmoraApi } from '../../bridge/createLensmoraApi.ts';
import { replaceFolder } from '../../shared/replaceFolder.ts';

const placeKey = 'lensmora.userDataPath';

/** Also the page's own storage names pictures in the data folder, which can have been moved since the last start. */
export async function followMovedFolder(bridge: Pick<LensmoraApi, 'getPaths'>): Promise<void> {
  const { userDataPath } = await bridge.getPaths();
  const former = localStorage.getItem(placeKey);
  if (former === userDataPath) return;
  for (const key of former ? Object.keys(localStorage) : []) {
    const text = localStorage.getItem(key)!;
    const moved = replaceFolder(text, former!, userDataPath);
    if (moved !== text) localStorage.setItem(key, moved);
  }
  localStorage.setItem(placeKey, userDataPath);
}
