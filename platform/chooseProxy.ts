/**
 * The proxy that leads to a host over HTTPS, by Windows' settings as reg.exe prints them. Undefined where the way is
 * direct.
 */
export function chooseProxy(settings: string, host: string): string | undefined {
  const read = (name: string): string[] => {
    const [, value = ''] = new RegExp(`^ +${name} +REG_\\w+ +(.*)`, 'm').exec(settings) ?? [];
    return value.split(/[;\s]+/).filter(Boolean);
  };
  const exceptions = ['localhost', '127.*', '::1', ...read('ProxyOverride')];
  if (read('ProxyEnable')[0] !== '0x1' || exceptions.some((exception) => isMeant(exception, host))) return undefined;
  const servers = read('ProxyServer'); // one for all, or one for each protocol
  const server = servers.find((entry) => entry.startsWith('https=')) ?? servers.find((entry) => !entry.includes('='));
  return server?.replace(/^(https=)?(\w+:\/\/)?/, '');
}

function isMeant(exception: string, host: string): boolean {
  if (exception === '<local>') return !host.includes('.');
  const pattern = exception.replace(/[^\w*]/g, '\\$&').replaceAll('*', '.*');
  return new RegExp(`^${pattern}$`, 'i').test(host);
}
