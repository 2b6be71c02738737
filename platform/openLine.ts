import { lookup as askSystem, type LookupAddress } from 'node:dns';
import { connect, isIPv6, type LookupFunction, type Socket } from 'node:net';
import { withTimeLimit } from '../shared/withTimeLimit.ts';

interface LineOptions {
  host: string;
  port: number;
  /** In milliseconds. */
  patience: number;
  lookup?: LookupFunction;
}

/** So long each address of a host is tried alone, in milliseconds. */
const headStart = 250;

/**
 * Connects as browsers do: where an address doesn't answer at once the next one is tried as well, and the first to answer is
 * taken. Node by itself gives an address up after 250 ms, which is too short for many lines.
 */
export function openLine({ host, port, patience, lookup = askSystem }: LineOptions): Promise<Socket> {
  const overdue = new Error('The connection timed out.');
  return withTimeLimit(patience, overdue, async (signal) =>
    connectToFirst(alternateFamilies(await findAddresses(host, lookup)), port, signal),
  );
}

function connectToFirst(addresses: string[], port: number, signal: AbortSignal): Promise<Socket> {
  signal.throwIfAborted();
  const waiting = [...addresses];
  const tried = new Set<Socket>();
  return new Promise((resolve, reject) => {
    let nextTry: ReturnType<typeof setTimeout> | undefined;
    const end = (winner?: Socket): void => {
      clearTimeout(nextTry);
      for (const socket of tried) if (socket !== winner) socket.destroy();
    };
    signal.addEventListener('abort', () => end());
    const tryNext = (): void => {
      clearTimeout(nextTry);
      const address = waiting.shift();
      if (!address) return;
      const socket = connect({ host: address, port, noDelay: true });
      tried.add(socket);
      const giveUp = (error: Error): void => {
        tried.delete(socket);
        if (waiting.length > 0) tryNext();
        else if (tried.size === 0) reject(error);
      };
      socket.once('error', giveUp);
      socket.once('connect', () => {
        socket.off('error', giveUp).on('error', () => {}); // whoever uses it hears of it too
        end(socket);
        resolve(socket);
      });
      nextTry = setTimeout(tryNext, headStart);
    };
    tryNext();
  });
}

function findAddresses(host: string, lookup: LookupFunction): Promise<string[]> {
  return new Promise((resolve, reject) => {
    lookup(host, { all: true }, (error, found) => {
      if (error) reject(error);
      else resolve((found as LookupAddress[]).map(({ address }) => address));
    });
  });
}

/** A network may carry only one of the two kinds. The system names the better one first. */
function alternateFamilies(addresses: string[]): string[] {
  const isFirstKind = (address: string): boolean => isIPv6(address) === isIPv6(addresses[0] ?? '');
  const [first, second] = [addresses.filter(isFirstKind), addresses.filter((address) => !isFirstKind(address))];
  return first
    .flatMap((address, index) => [address, ...second.slice(index, index + 1)])
    .concat(second.slice(first.length));
}
