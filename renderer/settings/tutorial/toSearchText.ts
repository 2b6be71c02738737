/** Case doesn't matter to a search. */
export const toSearchText = (text: string): string => text.toLocaleLowerCase('zh-CN');
