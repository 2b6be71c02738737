// A program that holds the instance of a folder, is about to end, and reports when a second one asks for it.
import { claimInstance } from '../../../platform/claimInstance.ts';

const reportRequest = (): boolean => {
  process.stdout.write('asked');
  return false;
};
await claimInstance(process.argv[2] ?? '', reportRequest, () => process.exit());
process.stdout.write('claimed');
process.stdin.resume();
