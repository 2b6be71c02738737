/*
 * Runs the benches one after another and prints a line for each measurement, with its ratio first.
 * Each module offers a measure function that resolves to a list, and the key in the table is the
 * name to give on the command line.
 */
import * as app from './app.ts';
import * as canvas from './canvas.ts';
import * as exports from './exports.ts';
import * as gallery from './gallery.ts';
import * as grownApp from './grownApp.ts';
import * as growth from './growth.ts';
import * as imagePage from './imagePage.ts';
import * as library from './library.ts';
import * as retouchDocument from './retouchDocument.ts';
import * as retouchOpening from './retouchOpening.ts';
import * as retouchPixels from './retouchPixels.ts';

/** Name a part to measure it alone. */
const parts = {
  app,
  canvas,
  exports,
  gallery,
  grownApp,
  growth,
  imagePage,
  library,
  retouchDocument,
  retouchOpening,
  retouchPixels,
};
const chosen = process.argv.slice(2);

// Without names all parts run. A name that isn't in the table is passed over silently.
for (const [name, { measure }] of Object.entries(parts)) {
  if (chosen.length > 0 && !chosen.includes(name)) continue;
  for (const { name: what, ratio, note } of await measure()) {
    console.log(`${ratio.toFixed(2).padStart(8)} ×  ${what} (${note})`);
  }
}
