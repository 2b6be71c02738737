import { fileURLToPath } from 'node:url';

/** The file of a rendered set or product. The build puts the folder beside the program, as it lies here beside the code. */
export function stillPath(kind: 'sets' | 'products', name: string): string {
  return fileURLToPath(new URL(`./stills/${kind}/${name}.webp`, import.meta.url));
}
