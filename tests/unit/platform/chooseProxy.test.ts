/*
 * Gives chooseProxy text in the form of a printed registry key and checks which proxy it picks for
 * a host, where undefined means a direct connection.
 */
import { expect, test } from 'vitest';
import { chooseProxy } from '../../../platform/chooseProxy.ts';

const printSettings = (server: string, override = '', enabled = '0x1'): string =>
  [
    'HKEY_CURRENT_USER\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings',
    `    ProxyEnable    REG_DWORD    ${enabled}`,
    `    ProxyOverride    REG_SZ    ${override}`,
    `    ProxyServer    REG_SZ    ${server}`,
    '    User Agent    REG_SZ    Mozilla/4.0',
  ].join('\r\n');

test.each<[settings: string, host: string, proxy: string | undefined]>([
  [printSettings('127.0.0.1:7890'), 'api.shop.cn', '127.0.0.1:7890'],
  [printSettings('http://127.0.0.1:7890'), 'api.shop.cn', '127.0.0.1:7890'],
  [printSettings('http=10.0.0.1:80;https=10.0.0.2:81;ftp=10.0.0.3:82'), 'api.shop.cn', '10.0.0.2:81'],
  [printSettings('http=10.0.0.1:80;socks=10.0.0.2:81'), 'api.shop.cn', undefined],
  [printSettings('127.0.0.1:7890', '', '0x0'), 'api.shop.cn', undefined],
  [printSettings(''), 'api.shop.cn', undefined],
  ['', 'api.shop.cn', undefined],
  [printSettings('127.0.0.1:7890'), '127.0.0.1', undefined],
  [printSettings('127.0.0.1:7890'), 'localhost', undefined],
  [printSettings('127.0.0.1:7890', '192.168.*;*.Shop.cn;<local>'), 'api.shop.cn', undefined],
  [printSettings('127.0.0.1:7890', '192.168.*;*.Shop.cn;<local>'), 'office', undefined],
  [printSettings('127.0.0.1:7890', '192.168.*;*.Shop.cn;<local>'), 'api.shop.cn.com', '127.0.0.1:7890'],
])('%s leads to %s through %s', (settings, host, proxy) => {
  expect(chooseProxy(settings, host)).toBe(proxy);
});
