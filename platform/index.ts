import { EventEmitter } from 'node:events';

export type { Keychain } from './createKeychain.ts';
export { loadKeychain } from './loadKeychain.ts';
export { openWithSystem } from './openWithSystem.ts';
export { type StringEncryption, systemEncryption } from './systemEncryption.ts';

/** An event whose default action a listener can stop. */
export interface Preventable {
  preventDefault(): void;
}

export interface DesktopShellOptions {
  name: string;
  /** "<name>.localhost". The page's stored data belongs to it, so it never changes. */
  host: string;
  userDataFolder: string;
  /** The built page: index.html and everything it loads. */
  pageFolder: string;
  /** The text of `dialog.js`, built beside the bridge: it draws the shell's own dialogs. */
  dialogScript: string;
  /** A square PNG file. */
  icon: string;
  themeColor: string;
  backgroundColor: string;
  /** Fills the page's addresses in place of `pageFolder`. */
  developmentServer?: string | null;
  /** Hosts that embedded views may reach; nothing else has a network. */
  viewHosts?: string[];
  isHeadless?: boolean;
  /** Opens a debugging port, through which everybody on the machine can drive the app. For tests only. */
  hasTestPort?: boolean;
}

interface DesktopShellEvents {
  'second-instance': [];
  /** The system asks for the app again, as a click in the dock does when no window is left. */
  activate: [];
  'window-all-closed': [];
  'before-quit': [event: Preventable];
  /** Everything is closed; the process can end. */
  quit: [];
}

export interface WindowOptions {
  /** The text of the script that runs beside the page. */
  preload: string;
  minWidth?: number;
  minHeight?: number;
}

export type RequestHandler = (sender: { window: ShellWindow }, ...args: unknown[]) => unknown;
export type SchemeHandler = (request: Request) => Promise<Response>;
/** For an address that an embedded view is about to show: whether it may, or a response that stands in for it. */
export type ViewPolicy = (url: string) => boolean | Promise<Response>;

export interface MessageBoxOptions {
  kind?: 'info' | 'question' | 'warning' | 'error';
  title: string;
  message: string;
  detail?: string;
  buttons: string[];
  defaultId?: number;
  cancelId?: number;
}

export interface OpenDialogOptions {
  multiple?: boolean;
  /** Without their dots. */
  extensions?: string[];
}

export declare class DesktopShell extends EventEmitter<DesktopShellEvents> {
  readonly windows: ReadonlySet<ShellWindow>;
  constructor(options: DesktopShellOptions);
  /** False when the app already runs with this user data; that instance emits "second-instance". */
  requestSingleInstanceLock(): Promise<boolean>;
  /** Before `whenReady`. */
  registerScheme(name: string, handler: SchemeHandler): void;
  /** Answers one request channel of the pages. */
  handle(channel: string, handler: RequestHandler): void;
  whenReady(): Promise<void>;
  /** Opens maximised; the window appears at once. */
  createWindow(options: WindowOptions): ShellWindow;
  createView(window: ShellWindow, policy: ViewPolicy): EmbeddedView;
  /** Paths, or [] when the user chose nothing. */
  showOpenDialog(window: ShellWindow, options: OpenDialogOptions): Promise<string[]>;
  /** The folder, or "" when the user chose none. */
  showFolderDialog(window: ShellWindow | null, title: string): Promise<string>;
  /** The index of the chosen button; closing the box counts as the cancel button. */
  showMessageBox(window: ShellWindow | null, options: MessageBoxOptions): Promise<number>;
  showNotification(window: ShellWindow, title: string, body: string, onClick: () => void): Promise<void>;
  /** Emits "before-quit" and, unless a listener prevents it, closes everything and emits "quit". */
  quit(): Promise<void>;
}

interface ShellWindowEvents {
  /** The user, or `close`, wants to close the window. */
  close: [event: Preventable];
  closed: [];
  'finished-load': [];
  /** The page's process is gone; `reload` revives it. */
  'page-gone': [];
  'page-unresponsive': [];
  /** The page wants a new window on this address; there are none. */
  'open-request': [url: string];
  /** The page wanted to leave for this address and stays. */
  'navigate-refused': [url: string];
}

export interface WindowBounds {
  left: number;
  top: number;
  width: number;
  height: number;
}

export declare class ShellWindow extends EventEmitter<ShellWindowEvents> {
  readonly destroyed: boolean;
  readonly loading: boolean;
  /** The page's area in layout pixels. */
  readonly contentSize: { width: number; height: number };
  send(channel: string, ...args: unknown[]): void;
  getBounds(): Promise<WindowBounds>;
  setBounds(bounds: Partial<WindowBounds>): Promise<void>;
  maximize(): Promise<void>;
  minimize(): Promise<void>;
  restore(): Promise<void>;
  focus(): Promise<void>;
  isMinimized(): Promise<boolean>;
  isFocused(): Promise<boolean>;
  reload(): Promise<void>;
  /** As if the user closed the window. */
  close(): Promise<void>;
  /** Closes without asking. */
  destroy(): Promise<void>;
}

export interface ViewBounds {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** A foreign page over a rectangle of a window. */
export declare class EmbeddedView {
  /** Fails when the page cannot be loaded. */
  load(url: string, bounds: ViewBounds): Promise<void>;
  setBounds(bounds: ViewBounds): Promise<void>;
  close(): Promise<void>;
}
