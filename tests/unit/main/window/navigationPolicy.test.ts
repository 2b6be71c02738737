/*
 * Checks the three rules on addresses: what may open outside the app, what the main window may
 * show, and which development server is accepted. Unreadable and empty input is answered with
 * false or null, not with an error.
 */
import { expect, test } from 'vitest';
import {
  getDevelopmentRendererUrl,
  isAllowedExternalUrl,
  isAllowedMainWindowUrl,
} from '../../../../main/window/navigationPolicy.ts';

// The limits count the whole address: 19 + 2029 = 2048 characters pass for https and 7 + 505 = 512
// for mailto, and one more is refused. A user name before the host is refused too.
test.each([
  ['https://GitHub.com/tovira', true],
  [`https://github.com/${'a'.repeat(2029)}`, true],
  [`https://github.com/${'a'.repeat(2030)}`, false],
  ['http://github.com/', false],
  ['https://ann@github.com/', false],
  ['https://github.com.example/', false],
  ['file:///etc/passwd', false],
  [`mailto:${'a'.repeat(505)}`, true],
  [`mailto:${'a'.repeat(506)}`, false],
  ['', false],
  ['github.com', false],
])('%.40s may open outside: %s', (url, isAllowed) => {
  expect(isAllowedExternalUrl(url)).toBe(isAllowed);
});

// Query and fragment may vary; scheme, host and path may not.
test.each([
  ['https://tovira.localhost/index.html?a=1#b', true],
  ['https://tovira.localhost/other.html', false],
  ['http://tovira.localhost/index.html', false],
  ['nonsense', false],
])('%s may show in the window: %s', (url, isAllowed) => {
  expect(isAllowedMainWindowUrl(url)).toBe(isAllowed);
});

// The accepted address comes back normalised: trimmed, with a lower-case host and a final slash. A
// packaged app gets null even for an address that is fine otherwise.
test.each([
  [' http://LOCALHOST:5173 ', false, 'http://localhost:5173/'],
  ['http://[::1]:5173/', false, 'http://[::1]:5173/'],
  ['http://localhost:5173/', true, null],
  ['https://localhost:5173/', false, null],
  ['http://ann@localhost:5173/', false, null],
  ['http://example.com/', false, null],
  ['  ', false, null],
])('a development server at "%s", packaged: %s', (address, isPackaged, url) => {
  expect(getDevelopmentRendererUrl(address, isPackaged)).toBe(url);
});
