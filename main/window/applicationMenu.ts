import type { DesktopShell, MenuEntry } from '../../platform/index.ts';

/** Only macOS has a menu bar that belongs to the app; elsewhere the page's title bar is all there is. */
export function applicationMenuTemplate(platform: string): MenuEntry[] | null {
  if (platform !== 'darwin') return null;
  const view: MenuEntry[] = [
    { role: 'resetZoom' },
    { role: 'zoomIn' },
    { role: 'zoomOut' },
    { type: 'separator' },
    { role: 'togglefullscreen' },
  ];
  return [{ role: 'appMenu' }, { role: 'editMenu' }, { label: '显示', submenu: view }, { role: 'windowMenu' }];
}

export function installAppMenu(shell: Pick<DesktopShell, 'setApplicationMenu'>): void {
  shell.setApplicationMenu(applicationMenuTemplate(process.platform));
}
