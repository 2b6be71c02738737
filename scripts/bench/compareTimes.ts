export interface Measurement {
  name: string;
  ratio: number;
  note: string;
}

/** The median of several runs, in milliseconds. */
export async function measureTime(task: () => unknown, runs = 5): Promise<number> {
  const times: number[] = [];
  for (let run = 0; run < runs; run += 1) {
    const start = performance.now();
    await task();
    times.push(performance.now() - start);
  }
  return findMedian(times);
}

/** The medians of two measurements that are taken by turns, as both suffer from what else the machine does. */
export async function measureByTurns(
  first: () => Promise<number>,
  second: () => Promise<number>,
  runs = 7,
): Promise<[number, number]> {
  const firsts: number[] = [];
  const seconds: number[] = [];
  for (let run = 0; run < runs; run += 1) {
    firsts.push(await first());
    seconds.push(await second());
  }
  return [findMedian(firsts), findMedian(seconds)];
}

const findMedian = (values: number[]): number => values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)] ?? 0;

export function compareTimes(name: string, taken: number, reference: number, referenceName: string): Measurement {
  return {
    name,
    ratio: taken / reference,
    note: `${taken.toFixed(1)} ms against ${reference.toFixed(1)} ms for ${referenceName}`,
  };
}
