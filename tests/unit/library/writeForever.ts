// A program to be killed: it counts upwards in the library and reports each number that it has awaited.
import { AppDatabase } from '../../../main/services/AppDatabase.ts';

const database = new AppDatabase(process.argv[2] ?? '');
await database.init();
const filler = 'x'.repeat(300_000);
for (let count = 1; ; count += 1) {
  await database.saveGenerationWorkspaceSnapshot('ann', JSON.stringify({ version: 1, count, filler }));
  process.stdout.write(`${count}\n`);
}
