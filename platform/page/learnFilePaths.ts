import type { ShellChannel } from './ShellChannel.ts';

/**
 * Asks for the paths of dropped and chosen files before the page hears of them, so that it gets them at once.
 * Answers the function that knows them.
 */
export function learnFilePaths(channel: ShellChannel): (file: File) => string {
  const paths = new WeakMap<File, string>();

  /** Holds the browser's event back, and sends the same one again when the paths are known. */
  const postpone = (event: Event, files: File[], repetition: Event): void => {
    const { target } = event;
    event.stopImmediatePropagation();
    channel
      .locateFiles(files)
      .then((found) => files.forEach((file, index) => paths.set(file, found[index] ?? '')))
      .catch((error: unknown) => console.error(error))
      .finally(() => target?.dispatchEvent(repetition));
  };

  window.addEventListener(
    'drop',
    (event) => {
      const data = event.dataTransfer;
      if (!event.isTrusted || !data?.files.length) return;
      event.preventDefault();
      const files = [...data.files];
      postpone(event, files, new DragEvent('drop', { ...pickDragDetails(event), dataTransfer: copyData(data, files) }));
    },
    true,
  );
  window.addEventListener(
    'change',
    (event) => {
      const input = event.target;
      if (!event.isTrusted || !(input instanceof HTMLInputElement) || !input.files?.length) return;
      postpone(event, [...input.files], new Event('change', { bubbles: true }));
    },
    true,
  );
  return (file) => paths.get(file) ?? '';
}

/** The browser empties the data of its event when the event is over. */
function copyData(data: DataTransfer, files: File[]): DataTransfer {
  const copy = new DataTransfer();
  for (const file of files) copy.items.add(file);
  for (const type of data.types) if (type !== 'Files') copy.setData(type, data.getData(type));
  return copy;
}

function pickDragDetails(event: DragEvent): DragEventInit {
  const { clientX, clientY, screenX, screenY, ctrlKey, shiftKey, altKey, metaKey } = event;
  const place = { clientX, clientY, screenX, screenY };
  return { bubbles: true, cancelable: true, composed: true, ...place, ctrlKey, shiftKey, altKey, metaKey };
}
