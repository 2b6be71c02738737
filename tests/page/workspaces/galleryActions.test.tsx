/*
 * Runs the gallery's actions against a page whose bridge is scripted, without rendering anything,
 * and reads the outcome from the store. Each test opens its own page, puts in the items it needs
 * and calls the actions as the interface would. The global bridge is stubbed on opening and
 * restored after each test.
 */
import { afterEach, expect, test, vi } from 'vitest';
import type { GenerationJob } from '../../../shared/records/generation.ts';
import type { GalleryItem } from '../../../shared/records/library.ts';
import { createGate } from '../../doubles/createGate.ts';
import { anna, createImage, openTestPage } from '../../doubles/openTestPage.ts';

afterEach(() => void vi.unstubAllGlobals());

const createItem = (id: string, sortOrder: number): GalleryItem => ({
  id,
  userId: anna.userId,
  imagePath: `/data/${id}.png`,
  mediaType: 'image',
  title: id,
  sortOrder,
  createdAt: '',
});

async function openGallery(ids: string[], script: Parameters<typeof openTestPage>[0] = {}) {
  // The script is spread last, so a test can replace the default removal as well as add calls of
  // its own.
  const opened = openTestPage({ removeGalleryItem: async () => {}, ...script });
  vi.stubGlobal('lensmora', opened.bridge.api);
  const { store, gallery } = opened.page;
  // The items are set only when the page's own loading is over, so that a late result can't
  // replace them.
  await vi.waitUntil(() => store.get().areImageCataloguesLoaded);
  store.set({ galleryItems: ids.map(createItem) });
  return { ...opened, store, gallery };
}

test('a picture removed from a comparison gives its place to the others, and the last one closes the preview', async () => {
  // Three of the four pictures are compared, with a as the main record. Removing b leaves a and c;
  // removing a moves c up to the main place. When c goes the comparison is used up and the preview
  // passes on to d, and without d there is nothing left to show.
  const { store, gallery } = await openGallery(['a', 'b', 'c', 'd']);
  gallery.compareGalleryItems(store.get().galleryItems.slice(0, 3));
  const shown = (): (string | undefined)[] => {
    const { imagePreview } = store.get();
    return imagePreview ? [imagePreview.record, ...(imagePreview.comparison ?? [])].map(({ title }) => title) : [];
  };
  const remove = async (title: string): Promise<string[]> => {
    // Looked up anew for each removal, since the preview changes every time. The title must be
    // among the preview's records.
    const record = store.get().imagePreview!.records.find((candidate) => candidate.title === title)!;
    expect(await gallery.removePreviewedGalleryItem(record)).toBe(true);
    return shown() as string[];
  };
  expect(await remove('b')).toEqual(['a', 'c']);
  expect(await remove('a')).toEqual(['c']);
  expect(await remove('c')).toEqual(['d']);
  expect(await remove('d')).toEqual([]);
  expect(store.get().imagePreview).toBeNull();
});

test('pictures that did reach the gallery show there although others failed', async () => {
  const { store, gallery } = await openGallery([], {
    selectImages: async () => ['a', 'b', 'c'].map((name) => createImage(name)),
    // The failure lies in the middle of the three, so c.png shows that the import goes on after an
    // error, while the toast still gives the reason.
    addGalleryItem: async ({ title }) => {
      if (title === 'b.png') throw new Error('磁盘已满');
      return createItem(title, title === 'a.png' ? 0 : 1);
    },
  });
  await gallery.importImagesToGallery();
  expect(store.get().galleryItems.map(({ title }) => title)).toEqual(['a.png', 'c.png']);
  expect(store.get().toast).toMatchObject({ text: '磁盘已满', tone: 'warn' });
});

test('an order that can’t be kept takes back none that came after it', async () => {
  const { opened, open } = createGate();
  const { store, gallery } = await openGallery(['a', 'b', 'c'], {
    reorderGalleryItems: async (ids) => {
      // An order that begins with c is kept at once; the other waits at the gate and then fails,
      // after the later one has succeeded.
      if (ids[0] === 'c') return ids.map(createItem);
      await opened;
      throw new Error('磁盘已满');
    },
  });
  const [a, b, c] = store.get().galleryItems as [GalleryItem, GalleryItem, GalleryItem];
  // Not awaited, because it can't end before the gate opens. Its failure then must restore neither
  // a, b, c nor its own b, a, c.
  const earlier = gallery.reorderGallery([b, a, c]);
  await gallery.reorderGallery([c, b, a]);
  open();
  await earlier;
  expect(store.get().galleryItems.map(({ id }) => id)).toEqual(['c', 'b', 'a']);
});

test('a film of the canvas or the gallery is shown with what the history knows of it', async () => {
  const { store, gallery } = await openGallery([]);
  // The shared file path is what ties this result to the canvas node and to the gallery item
  // below. The title comes from the item that was opened, the prompt from the history.
  const result = {
    videoPath: '/film.webm',
    providerId: 'aliyun',
    modelId: 'wan',
    promptUsed: '缓慢推进',
    createdAt: '',
  };
  store.set({
    historyJobs: [{ id: 'j', mediaType: 'video', request: {}, results: [result] } as unknown as GenerationJob],
  });
  gallery.previewCanvasVideo({ src: '', filePath: '/film.webm', title: '视频节点' }, []);
  expect(store.get().videoPreview?.record).toMatchObject({ title: '视频节点', promptUsed: '缓慢推进' });
  gallery.previewGalleryItem({ ...createItem('a', 0), mediaType: 'video', imagePath: '/film.webm' });
  expect(store.get().videoPreview?.record).toMatchObject({ title: 'a', promptUsed: '缓慢推进' });
});
