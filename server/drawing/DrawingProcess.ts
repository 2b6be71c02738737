import { type ChildProcess, spawn } from 'node:child_process';
import { Refusal } from '../render/Refusal.ts';
import type { DrawingAnswer, DrawingRequest } from './answerDrawingRequests.ts';

interface Waiting {
  resolve: (result: unknown) => void;
  reject: (error: Error) => void;
}

/** It keeps several hundred megabytes, too much for one without work. */
const idleTime = 60_000;

/** A program that answers drawing requests, until it has had nothing to do for a while. */
export class DrawingProcess {
  readonly #child: ChildProcess;
  readonly #waiting = new Map<number, Waiting>();
  #lastId = 0;
  #idle: NodeJS.Timeout | undefined;

  constructor(command: string[]) {
    this.#child = spawn(process.execPath, command, {
      stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
      serialization: 'advanced',
      windowsHide: true,
    });
    const giveUp = (): void => {
      for (const { reject } of this.#waiting.values()) reject(new Error('The drawing process has ended.'));
      this.#waiting.clear();
    };
    this.#child.once('exit', giveUp).on('error', giveUp); // each request to a dead process fails by itself
    this.#child.on('message', (answer: DrawingAnswer) => this.#settle(answer));
  }

  get isOpen(): boolean {
    return this.#child.connected && !this.#child.killed;
  }

  draw(name: DrawingRequest['name'], request: object, signal?: AbortSignal): Promise<unknown> {
    clearTimeout(this.#idle);
    this.#lastId += 1;
    const id = this.#lastId;
    return new Promise((resolve, reject) => {
      this.#waiting.set(id, { resolve, reject });
      this.#child.send({ id, name, request } satisfies DrawingRequest);
      signal?.addEventListener('abort', () => this.#leave(id), { once: true });
    });
  }

  /** Drawing can't be interrupted, only its process ended, unless others still wait for it. */
  #leave(id: number): void {
    if (this.#waiting.delete(id) && this.#waiting.size === 0) this.#child.kill();
  }

  #settle(answer: DrawingAnswer): void {
    const call = this.#waiting.get(answer.id);
    this.#waiting.delete(answer.id);
    if ('error' in answer) call?.reject(answer.isRefusal ? new Refusal(answer.error) : new Error(answer.error));
    else call?.resolve(answer.result);
    if (this.#waiting.size === 0) this.#idle = setTimeout(() => this.#child.disconnect(), idleTime).unref();
  }
}
