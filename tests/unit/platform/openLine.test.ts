/*
 * Imitates slow and dead hosts with small TCP servers in child processes, and checks which address
 * openLine ends up connected to. open starts a server and notes it in programs, so that afterEach
 * can kill it even while it is stopped; silence then makes it unresponsive, and reach offers
 * several such hosts as the addresses of one name.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { connect, type LookupFunction } from 'node:net';
import { setTimeout as pause } from 'node:timers/promises';
import { afterEach, expect, test } from 'vitest';
import { openLine } from '../../../platform/openLine.ts';

const programs: ChildProcess[] = [];
afterEach(() => {
  for (const program of programs.splice(0)) program.kill('SIGKILL');
});

/**
 * The backlog of 1 keeps the queue of waiting connections short, so that silence can fill it
 * quickly. The printed port tells open which one the system chose for 0.
 */
const listening = `const server = require('net').createServer((socket) => socket.on('error', () => {}));
const [, host, port] = process.argv;
server.listen({ host, port: Number(port), backlog: 1 }, () => console.log(server.address().port));`;

interface Host {
  address: string;
  program: ChildProcess;
  port: number;
}

async function open(address: string, wantedPort = 0): Promise<Host> {
  const program = spawn(process.execPath, ['-e', listening, address, String(wantedPort)], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  programs.push(program);
  const [port] = (await once(program.stdout, 'data')) as [Buffer];
  return { address, program, port: Number(port) };
}

/** From now on nobody answers there, until the program goes on. */
async function silence({ address, program, port }: Host): Promise<void> {
  // The kernel goes on completing handshakes for a stopped program until its queue is full. So
  // connections are added until one gets no answer within 100 ms, and the answered ones are left
  // open to keep the queue full.
  program.kill('SIGSTOP');
  for (let isAnswered = true; isAnswered;) {
    const socket = connect({ host: address, port }).on('error', () => {});
    isAnswered = await Promise.race([once(socket, 'connect').then(() => true), pause(100, false)]);
    if (!isAnswered) socket.destroy();
  }
}

async function reach(...hosts: Host[]): Promise<string | undefined> {
  const found = hosts.map(({ address }) => ({ address, family: 4 }));
  const lookup = ((_name, _options, callback) => callback(null, found)) as LookupFunction;
  // All addresses are tried on the first host's port, which is why the test opens the dead host on
  // slow.port.
  const socket = await openLine({ host: 'shop.example', port: hosts[0]!.port, patience: 20_000, lookup });
  const { remoteAddress } = socket;
  socket.destroy();
  return remoteAddress;
}

test.skipIf(process.platform !== 'linux')(
  'a host is reached on a slow line, and past addresses that are dead',
  async () => {
    const slow = await open('127.0.0.2');
    const dead = await open('127.0.0.3', slow.port);
    await silence(slow);
    await silence(dead);
    // Both hosts are silent when the first attempt begins, and slow goes on after 600 ms. In the
    // second attempt slow is awake, but the dead address is listed before it.
    setTimeout(() => slow.program.kill('SIGCONT'), 600);
    expect(await reach(slow, dead)).toBe(slow.address);
    expect(await reach(dead, slow)).toBe(slow.address);
  },
);
