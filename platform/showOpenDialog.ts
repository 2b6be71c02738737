/*
 * Lets the page click a file input that is never added to the document, then asks the browser for
 * the path of each chosen file, since page code sees names but no paths.
 */
import { PageObject } from './PageObject.ts';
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
  // Both outcomes must resolve: without the cancel handler the caller would wait forever.
  const files = await PageObject.create(
    page,
    `new Promise((resolve) => {
      const input = Object.assign(document.createElement('input'), ${input});
      input.onchange = () => resolve([...input.files]);
      input.oncancel = () => resolve([]);
      input.click();
    })`,
  );
  // The files stay in the page as an array, and its own properties lead to a reference for each.
  const { result } = await page.session.send('Runtime.getProperties', { objectId: files.id, ownProperties: true });
  // Two files give "0", "1" and "length"; only the indices are files.
  const items = result.filter(({ name }) => /^\d+$/.test(name));
  return Promise.all(
    items.map(async ({ value }) => (await page.session.send('DOM.getFileInfo', { objectId: value?.objectId })).path),
  );
}
