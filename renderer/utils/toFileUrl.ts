/** The address under which the page can show a file of the app's. */
export const toFileUrl = (path: string): string => window.lensmora.toFileUrl(path);
