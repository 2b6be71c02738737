/** An entry of the menu bar: one of the system's standard menus or commands, a line between them, or a menu. */
export type MenuEntry =
  | { role: 'appMenu' | 'editMenu' | 'windowMenu' | 'resetZoom' | 'zoomIn' | 'zoomOut' | 'togglefullscreen' }
  | { type: 'separator' }
  | { label: string; submenu: MenuEntry[] };
