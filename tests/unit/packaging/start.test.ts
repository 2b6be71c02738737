/*
 * Puts together a makeshift installed folder from a copied Node binary, the start script and a
 * main.js that can't be loaded, then runs it and checks the exit code and the message meant for
 * the user.
 */
import { execFile } from 'node:child_process';
import { copyFile, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { expect, test } from 'vitest';

test('an installed app says so when one of its first files is missing', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'tovira-installed-'));
  const [runtime, said] = ['runtime', 'said.txt'].map((name) => join(folder, name));
  try {
    await copyFile(process.execPath, runtime!);
    await copyFile('packaging/start.js', join(folder, 'start.mjs'));
    // The folder has no node_modules, so this import fails while modules are being resolved,
    // before main.js runs.
    await writeFile(join(folder, 'main.js'), "import 'sharp';");
    // A shell script takes the place of the executable and writes the TOVIRA_MESSAGE it is given
    // to said.txt, where the test can read it.
    await writeFile(join(folder, 'Tovira.exe'), `#!/bin/sh\necho "$TOVIRA_MESSAGE" > '${said}'\n`, { mode: 0o755 });
    await expect(promisify(execFile)(runtime!, [join(folder, 'start.mjs')])).rejects.toMatchObject({ code: 1 });
    expect(await readFile(said!, 'utf8')).toMatch(/^Tovira无法启动，请重新安装。\s+Cannot find package 'sharp'/);
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
});
