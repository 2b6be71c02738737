import { spawn } from 'node:child_process';

const patience = 1000;
const roots = Array.from({ length: 26 }, (_, index) => `${String.fromCharCode(65 + index)}:\\`);
const program = `for (const root of ${JSON.stringify(roots)}) fs.access(root, (error) => error || console.log(root));`;

/**
 * The drives that answer soon. A network drive that is gone holds up whoever asks for it, so a process of its own does,
 * which can be left behind.
 */
export function listDrives(): Promise<string[]> {
  const env = { ...process.env, UV_THREADPOOL_SIZE: String(roots.length) };
  const child = spawn(process.execPath, ['-e', program], {
    stdio: ['ignore', 'pipe', 'ignore'],
    windowsHide: true,
    env,
  });
  let answers = '';
  return new Promise((resolve) => {
    const end = (): void => {
      child.kill();
      resolve(answers.split('\n').filter(Boolean).toSorted());
    };
    child.stdout.once('data', () => setTimeout(end, patience).unref()); // the system's own drive is there at once
    child.stdout.on('data', (text) => (answers += text));
    child.once('close', end);
    child.once('error', end);
  });
}
