import { learnFilePaths } from './learnFilePaths.ts';
import { preventBrowserHabits } from './preventBrowserHabits.ts';
import { ShellChannel, type ShellConnection } from './ShellChannel.ts';

declare const shellConnection: ShellConnection;

/** What the shell offers to the script beside the page. */
export interface PageMessaging {
  platform: string;
  invoke(channel: string, ...args: unknown[]): Promise<unknown>;
  /** Answers the function that ends the subscription. */
  on(channel: string, listener: (...args: unknown[]) => void): () => void;
  /** The path of a file that the user chose or dropped, or "". */
  getPathForFile(file: File): string;
}

/** Once in each page, before its own scripts run. */
export function createPageMessaging(): PageMessaging {
  const { platform } = shellConnection;
  const channel = new ShellChannel(shellConnection);
  const getPathForFile = learnFilePaths(channel);
  preventBrowserHabits(channel, shellConnection);
  window.addEventListener('resize', () => {
    channel.tell({ kind: 'resized', width: window.innerWidth, height: window.innerHeight });
  });
  return {
    platform,
    invoke: (name, ...args) => channel.request(name, args),
    on: (name, listener) => channel.subscribe(name, listener),
    getPathForFile,
  };
}
