/*
 * Runs the built app where no browser can be found and checks that it names the reason in a dialog
 * and exits with code 1. It needs an existing build in `dist`.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';

test('a start without a browser says why, and ends', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'tovira-failed-'));
  try {
    const said = join(folder, 'said.txt');
    // Takes the place of the dialog program and writes its arguments to a file. PATH holds this
    // folder alone, so no other program is found by name.
    await writeFile(join(folder, 'zenity'), `#!/bin/sh\necho "$@" > '${said}'\n`, { mode: 0o755 });
    const { TOVIRA_BROWSER: _browser, ...env } = process.env;
    const app = spawn(process.execPath, ['dist/main/main.js'], {
      stdio: 'ignore',
      env: { ...env, PATH: folder, HOME: folder, LENSMORA_DEV_USER_DATA: join(folder, 'app') },
    });
    expect(await once(app, 'exit')).toEqual([1, null]);
    expect(await readFile(said, 'utf8')).toMatch(/Tovira无法启动\s+没有找到可用的浏览器内核/);
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
});
