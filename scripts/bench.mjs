// npm run bench: measures what users wait for, each time against a reference in the same run.
import { spawnSync } from 'node:child_process';
import { rolldown } from 'rolldown';

const program = '.cache/bench/main.js';
spawnSync(process.execPath, ['scripts/build.mjs'], { stdio: 'inherit' });
const bundle = await rolldown({
  input: 'scripts/bench/main.ts',
  platform: 'node',
  external: ['sharp', 'playwright', 'rolldown', 'sql.js', '@napi-rs/keyring'],
});
await bundle.write({ file: program, format: 'esm', codeSplitting: false });
await bundle.close();
const { status } = spawnSync(process.execPath, [program, ...process.argv.slice(2)], { stdio: 'inherit' });
process.exitCode = status ?? 1;
