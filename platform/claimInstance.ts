import { createHash } from 'node:crypto';
import {
  chmodSync,
  existsSync,
  linkSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  rmSync,
  symlinkSync,
} from 'node:fs';
import { connect, createServer, type Server, type Socket } from 'node:net';
import { basename, dirname, join, resolve } from 'node:path';

const answerLimit = 2000;
/** The instance may have to ask its user first. */
const endLimit = 20_000;
/** In bytes, with room for the name of a socket. */
const longestFolder = 80;

interface Answers {
  showFirstInstance: () => boolean;
  end: () => void;
}

/** Where an instance can be reached, by nobody but its user. */
interface Place {
  /** Of the last instance, which may have ended. */
  address?: string;
  /** False when another start was faster. Fails where there can be no socket. */
  claim: (answers: Answers) => Promise<boolean>;
}

function listPlaces(userDataFolder: string): Place[] {
  const folder = resolve(userDataFolder);
  const user = process.getuid?.() ?? 0;
  const name = `tovira-${user}-${createHash('sha256').update(folder).digest('hex').slice(0, 24)}`;
  if (process.platform === 'win32') return [createPipe(`\\\\.\\pipe\\${name}`)];
  // With the data, or elsewhere when the disk takes no sockets.
  const other = join('/tmp', name);
  const isForeign = (lstatSync(other, { throwIfNoEntry: false })?.uid ?? user) !== user;
  return (isForeign ? [folder] : [folder, other]).map(createSocketFolder);
}

/**
 * An address that a socket can take, and how to end it. Where the path is too long it leads through a link whose name nobody
 * can know beforehand.
 */
function shorten(path: string): [address: string, forget: () => void] {
  if (Buffer.byteLength(dirname(path)) <= longestFolder) return [path, () => {}];
  const place = mkdtempSync('/tmp/tovira-');
  const link = join(place, 'data');
  symlinkSync(dirname(path), link);
  return [join(link, basename(path)), () => rmSync(place, { recursive: true, force: true })];
}

function connectTo(path: string, onConnect: () => void): Socket {
  const [address, forget] = shorten(path);
  return connect(address, onConnect).once('connect', forget).once('close', forget);
}

/** Its owner's end frees it. */
const createPipe = (address: string): Place => ({
  address,
  claim: (answers) =>
    listen(address, answers).then(
      () => true,
      (error: NodeJS.ErrnoException) => {
        if (error.code === 'EADDRINUSE') return false;
        throw error;
      },
    ),
});

/**
 * A killed process leaves its socket behind, and whoever removed that could hit the one of a faster start. So each instance
 * takes the next number, and only the last one counts.
 */
function createSocketFolder(folder: string): Place {
  const getAddress = (number: number | string): string => join(folder, `instance-${number}.sock`);
  const listNumbers = (): number[] =>
    (existsSync(folder) ? readdirSync(folder) : []).flatMap(
      (name) => Number(/^instance-(\d+)\.sock$/.exec(name)?.[1]) || [],
    );
  const last = Math.max(0, ...listNumbers());
  return {
    address: last > 0 ? getAddress(last) : undefined,
    claim: async (answers) => {
      mkdirSync(folder, { recursive: true });
      chmodSync(folder, 0o700);
      // It gets its number once it listens: else it would pass for that of a killed process.
      const ownAddress = getAddress(`of-${process.pid}`);
      rmSync(ownAddress, { force: true });
      const server = await listen(ownAddress, answers);
      const isFirst = takeName(ownAddress, getAddress(last + 1)) && Math.max(...listNumbers()) === last + 1;
      rmSync(ownAddress, { force: true });
      if (!isFirst) server.close();
      else for (const number of listNumbers()) if (number <= last) rmSync(getAddress(number), { force: true });
      return isFirst;
    },
  };
}

function takeName(path: string, name: string): boolean {
  try {
    linkSync(path, name);
    return true;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'EEXIST') return false;
    throw error;
  }
}

function listen(path: string, { showFirstInstance, end }: Answers): Promise<Server> {
  const [address, forget] = shorten(path);
  const listening = new Promise<Server>((done, reject) => {
    const server = createServer((socket) => {
      socket.on('error', () => {});
      // Unless this instance stays, the connection lasts as long as its process.
      socket.once('data', (request) => {
        if (String(request) === 'end') end();
        else if (showFirstInstance()) socket.end('shown');
        else socket.write('ending');
      });
    });
    server.once('error', reject);
    server.listen(address, () => done(server)).unref();
  });
  return listening.finally(forget);
}

/** Answers whether anybody is there and stays. */
function callFirstInstance({ address }: Place): Promise<boolean> {
  if (!address) return Promise.resolve(false);
  return new Promise((done) => {
    const socket = connectTo(address, () => socket.write('show'));
    const end = (isThere: boolean) => {
      socket.destroy();
      done(isThere);
    };
    socket.once('data', (answer) => {
      if (String(answer) === 'shown') end(true);
      else socket.setTimeout(0);
    });
    socket.once('close', () => end(false));
    socket.on('error', () => end(false));
    socket.setTimeout(answerLimit, () => end(true)); // it is busy
  });
}

async function isAnybodyAt(places: Place[]): Promise<boolean> {
  for (const place of places) if (await callFirstInstance(place)) return true;
  return false;
}

/** Answers whether an instance runs with this folder and has shown itself. */
export const showRunningInstance = (userDataFolder: string): Promise<boolean> =>
  isAnybodyAt(listPlaces(userDataFolder));

/** Asks the instance that runs with this folder to end, and waits for that; not for ever, as its user may refuse. */
export async function endRunningInstance(userDataFolder: string): Promise<void> {
  for (const { address } of listPlaces(userDataFolder)) {
    if (!address) continue;
    await new Promise<void>((done) => {
      const socket = connectTo(address, () => socket.write('end'));
      socket.on('error', () => {});
      socket.once('close', () => done());
      socket.setTimeout(endLimit, () => socket.destroy());
    });
  }
}

/**
 * True when no other instance runs with this folder; else that one is to show itself. If it says that it can't, since it
 * is about to end, its end is waited for.
 */
export async function claimInstance(
  userDataFolder: string,
  showFirstInstance: () => boolean,
  end = (): void => {},
): Promise<boolean> {
  keepFromOthers(resolve(userDataFolder));
  for (let attempt = 0; attempt < 5; attempt++) {
    const places = listPlaces(userDataFolder);
    if (await isAnybodyAt(places)) return false;
    if (await claimFirst(places, { showFirstInstance, end })) return true;
  }
  return false;
}

/** Fails where there is no place for a socket at all: that doesn't mean that another instance runs. */
async function claimFirst([place, ...others]: Place[], answers: Answers): Promise<boolean> {
  try {
    return await place!.claim(answers);
  } catch (error) {
    if (others.length === 0) throw error;
    return claimFirst(others, answers);
  }
}

/** The photos of a shop are nobody else's on the same computer. */
function keepFromOthers(folder: string): void {
  if (process.platform === 'win32') return;
  mkdirSync(folder, { recursive: true });
  try {
    chmodSync(folder, 0o700);
  } catch {
    // The disk knows no owners.
  }
}
