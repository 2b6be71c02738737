import { runBesidePage } from './runBesidePage.ts';
import type { ShellWindow } from './ShellWindow.ts';

export interface OpenDialogOptions {
  multiple?: boolean;
  /** Without their dots. */
  extensions?: string[];
}

/** The paths of the files that the user picks in the system's own dialog; [] when there are none. */
export async function showOpenDialog(window: ShellWindow, options: OpenDialogOptions): Promise<string[]> {
  const { page } = await window.opened;
  const input = JSON.stringify({
    type: 'file',
    multiple: options.multiple ?? false,
    accept: (options.extensions ?? []).map((extension) => `.${extension}`).join(),
  });
  const choice = await runBesidePage(
    page,
    `new Promise((resolve) => {
      const input = Object.assign(document.createElement('input'), ${input});
      input.onchange = () => resolve([...input.files]);
      input.oncancel = () => resolve([]);
      input.click();
    })`,
    { userGesture: true, byReference: true },
  );
  const { result: files } = await page.session.send('Runtime.getProperties', {
    objectId: choice.objectId,
    ownProperties: true,
  });
  const chosen = files.filter(({ name }) => /^\d+$/.test(name));
  return Promise.all(
    chosen.map(async ({ value }) => (await page.session.send('DOM.getFileInfo', { objectId: value?.objectId })).path),
  );
}
