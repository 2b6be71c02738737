// An installed app keeps its data elsewhere than one that runs from its sources.
process.env.TOVIRA_PACKAGED = '1';
// The launcher names the folders that only Windows knows.
for (const word of process.argv) {
  const [, name, folder] = /^--(documents|desktop)=(.+)/.exec(word) ?? [];
  if (name) process.env[`TOVIRA_${name.toUpperCase()}`] = folder;
}
await import('./main.js');
