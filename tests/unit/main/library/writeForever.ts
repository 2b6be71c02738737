// A program to be killed: it counts upwards in a library of the given size and reports each number that it has awaited.
import { AppDatabase } from '../../../../main/library/AppDatabase.ts';

const database = new AppDatabase(process.argv[2] ?? '');
await database.init();
database.run("INSERT INTO generation_workspaces VALUES ('bob', ?, '')", ['x'.repeat(Number(process.argv[3]))]);
await database.persist();
const filler = 'x'.repeat(300_000);
for (let count = 1; ; count += 1) {
  await database.saveGenerationWorkspaceSnapshot('ann', JSON.stringify({ version: 1, count, filler }));
  process.stdout.write(`${count}\n`);
}
