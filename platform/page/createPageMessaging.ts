/** What the shell offers to the script beside the page. */
export interface PageMessaging {
  platform: string;
  invoke(channel: string, ...args: unknown[]): Promise<unknown>;
  /** Answers the function that ends the subscription. */
  on(channel: string, listener: (...args: unknown[]) => void): () => void;
  /** The path of a file that the user chose or dropped, or "". */
  getPathForFile(file: File): string;
}

export declare function createPageMessaging(): PageMessaging;
