import { spawnSync } from 'node:child_process';
import { dirname, join } from 'node:path';

// An installed app keeps its data elsewhere than one that runs from its sources.
process.env.TOVIRA_PACKAGED = '1';
// The launcher names the folders that only Windows knows.
for (const word of process.argv) {
  const [, name, folder] = /^--(documents|desktop)=(.+)/.exec(word) ?? [];
  if (name) process.env[`TOVIRA_${name.toUpperCase()}`] = folder;
}
try {
  await import('./main.js');
} catch (error) {
  // A virus scanner may have taken away one of the files that the app begins with. Only the launcher can say so then.
  const TOVIRA_MESSAGE = `Tovira无法启动，请重新安装。\n\n${error.message}`;
  spawnSync(join(dirname(process.execPath), 'Tovira.exe'), { env: { ...process.env, TOVIRA_MESSAGE } });
  process.exit(1);
}
