/** Web sites that may open in the system's browser: the vendor's, the source code's, and the two filing look-ups. */
const allowedExternalHosts = new Set([
  'tovira.example',
  'www.tovira.example',
  'github.com',
  'beian.miit.gov.cn',
  'beian.mps.gov.cn',
]);
/** The page's stored data belongs to this address, so it never changes. Development fills it from another server. */
export const pageHost = 'tovira.localhost';
const mainWindowUrl = `https://${pageHost}/index.html`;
const allowedDevelopmentRendererHosts = new Set(['127.0.0.1', 'localhost', '[::1]']);

/** Whether a link of the page may be handed to the system. */
export function isAllowedExternalUrl(value: string): boolean {
  if (!value || value.length > 2048 || !URL.canParse(value)) return false;
  const url = new URL(value);
  if (url.protocol === 'mailto:') return value.length <= 512;
  return (
    url.protocol === 'https:' && !url.username && !url.password && allowedExternalHosts.has(url.hostname.toLowerCase())
  );
}

/** The address of a development server that may stand in for the built page, or null. */
export function getDevelopmentRendererUrl(
  value = process.env['TOVIRA_PAGE_URL'],
  isPackaged = Boolean(process.env['TOVIRA_PACKAGED']),
): string | null {
  const address = value?.trim();
  if (isPackaged || !address || !URL.canParse(address)) return null;
  const url = new URL(address);
  const allowed =
    url.protocol === 'http:' &&
    !url.username &&
    !url.password &&
    allowedDevelopmentRendererHosts.has(url.hostname.toLowerCase());
  return allowed ? url.href : null;
}

/** The main window shows one document; its query and fragment don't matter. */
export function isAllowedMainWindowUrl(value: string): boolean {
  if (!URL.canParse(value)) return false;
  const { origin, pathname } = new URL(value);
  return origin + pathname === mainWindowUrl;
}
