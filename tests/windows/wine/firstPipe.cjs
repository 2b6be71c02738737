// Loaded before the app: Windows lets one server listen on a named pipe that asks to be the first, Wine lets them all.
const net = require('node:net');

const { listen } = net.Server.prototype;
net.Server.prototype.listen = function (where, ...rest) {
  const path = String(where?.path ?? where);
  if (!path.startsWith('\\\\.\\pipe\\')) return listen.call(this, where, ...rest);
  const probe = net.connect(path);
  probe.once('error', () => listen.call(this, where, ...rest));
  probe.once('connect', () => {
    probe.destroy();
    this.emit('error', Object.assign(new Error(`${path} is in use.`), { code: 'EADDRINUSE' }));
  });
  return this;
};
