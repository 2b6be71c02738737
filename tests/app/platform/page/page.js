/**
 * Keeps dropped paths and ticks in globals that tests read through the page, and sends 100,000
 * characters to 'save' when the page is hidden.
 */
const target = document.querySelector('#target');
target.addEventListener('dragover', (event) => event.preventDefault());
target.addEventListener('drop', (event) => {
  event.preventDefault();
  globalThis.droppedPaths = [...event.dataTransfer.files].map((file) => globalThis.shell.getPathForFile(file));
});
globalThis.ticks = [];
globalThis.shell.on('tick', (tick) => globalThis.ticks.push(tick));
addEventListener('pagehide', () => globalThis.shell.invoke('save', 'x'.repeat(100_000)));
