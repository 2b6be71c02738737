/*
 * Checks how dropped text and files become local image paths. One text is parsed first, where null
 * means that it names no usable local picture; then a whole drop is gathered from its four
 * sources.
 */
import { expect, test } from 'vitest';
import {
  extractDroppedImagePaths,
  parseDroppedFilePath,
} from '../../../../renderer/infinite-canvas/stage/droppedImagePaths.ts';

// The escapes that are refused decode to a slash (%2F), to broken UTF-8 (%E0%A4) or to a line
// break (%0A). A host without a port is fine and becomes a network path.
test.each([
  ['file:///C:/Users/a/Pictures/shoe%20red.PNG', 'C:\\Users\\a\\Pictures\\shoe red.PNG'],
  ['file://nas/share/p.jpg', '\\\\nas\\share\\p.jpg'],
  ['file://localhost/D:/x.webp', 'D:\\x.webp'],
  ['file:///home/u/a.png', '/home/u/a.png'],
  ['"D:\\pics\\a.jpeg"', 'D:\\pics\\a.jpeg'],
  ['file:///C:/a.png?x=1', null],
  ['file:///C:/a.png#x', null],
  ['file://nas:80/a.png', null],
  ['file:///C:/dir%2Fa.png', null],
  ['file:///C:/%E0%A4.png', null],
  ['file:///C:/a%0Ab.png', null],
  ['pics\\a.jpeg', null],
  ['D:\\pics\\a.gif', null],
  ['https://shop.example/a.png', null],
])('reads %s as %s', (text, path) => {
  expect(parseDroppedFilePath(text)).toBe(path);
});

test('a drop gives each local picture once, dropped files first', () => {
  const paths = extractDroppedImagePaths({
    files: [
      { path: '', mimeType: 'image/png' },
      { path: 'C:\\A.PNG', mimeType: '' },
      { path: '/photo', mimeType: 'image/heic' },
      { path: '/notes.txt', mimeType: 'text/plain' },
    ],
    plainText: 'c:/a.png\r\n/b.jpg',
    uriList: '# file:///c.png\nfile:///d.png',
    html: `<img SRC='file:///C:/e.png' data-src="file:///f.png"><a href="https://x.example/g.png">`,
  });
  // The first file has no path, and c:/a.png is C:\A.PNG again. The line with # is a comment in a
  // URI list, and data-src isn't src.
  expect(paths).toEqual(['C:\\A.PNG', '/photo', '/b.jpg', '/d.png', 'C:\\e.png']);
});
