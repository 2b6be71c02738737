import { type ChildProcess, execFileSync } from 'node:child_process';
import { readFile } from 'node:fs/promises';

/** The texts under this name in /proc, of a process and all that it has started. */
async function readProcesses(child: ChildProcess, name: string): Promise<string[]> {
  const rows = execFileSync('ps', ['-eo', 'pid=,ppid=']).toString().trim().split('\n');
  const parents = new Map(rows.map((row) => row.trim().split(/\s+/).map(Number) as [number, number]));
  const belongs = (pid: number | undefined): boolean =>
    pid === child.pid || (pid !== undefined && pid > 1 && belongs(parents.get(pid)));
  const pids = [...parents.keys()].filter(belongs);
  return Promise.all(pids.map((pid) => readFile(`/proc/${pid}/${name}`, 'utf8').catch(() => '')));
}

const sum = (values: number[]): number => values.reduce((total, value) => total + value, 0);

/** What the processes hold for themselves, and their part of what they share, in megabytes. */
export async function readMemory(child: ChildProcess): Promise<number> {
  const texts = await readProcesses(child, 'smaps_rollup');
  return sum(texts.map((text) => Number(/^Pss:\s+(\d+)/m.exec(text)?.[1] ?? 0))) / 1024;
}

/** The processor time that the processes have used so far, in milliseconds. */
export async function readProcessorTime(child: ChildProcess): Promise<number> {
  const texts = await readProcesses(child, 'stat');
  return sum(
    texts.map((text) => {
      const [, user = 0, system = 0] = /\) \S(?: \S+){10} (\d+) (\d+)/.exec(text)?.map(Number) ?? [];
      return (user + system) * 10;
    }),
  );
}
