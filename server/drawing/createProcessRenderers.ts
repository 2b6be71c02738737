import { type ChildProcess, spawn } from 'node:child_process';
import type { Renderers } from '../render/contract.ts';
import type { DrawingAnswer, DrawingRequest } from './answerDrawingRequests.ts';

interface Waiting {
  resolve: (result: unknown) => void;
  reject: (error: Error) => void;
}

/**
 * Draws in a process of its own, since drawing takes whole seconds of computing, in which the server has to answer.
 * `command` starts a program that calls `answerDrawingRequests`. It runs from the first request on, and again after a
 * crash; it ends with this process.
 */
export function createProcessRenderers(command: string[]): Renderers {
  const waiting = new Map<number, Waiting>();
  let drawer: ChildProcess | null = null;
  let lastId = 0;

  const giveUp = (): void => {
    drawer = null;
    for (const call of waiting.values()) call.reject(new Error('The drawing process has ended.'));
    waiting.clear();
  };

  const start = (): ChildProcess => {
    const child = spawn(process.execPath, command, {
      stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
      serialization: 'advanced',
      windowsHide: true,
    });
    child.once('exit', giveUp).once('error', giveUp);
    child.on('message', (answer: DrawingAnswer) => {
      const call = waiting.get(answer.id);
      waiting.delete(answer.id);
      if ('error' in answer) call?.reject(new Error(answer.error));
      else call?.resolve(answer.result);
    });
    return child;
  };

  const draw = (name: DrawingRequest['name'], request: object): Promise<unknown> =>
    new Promise((resolve, reject) => {
      lastId += 1;
      waiting.set(lastId, { resolve, reject });
      drawer ??= start();
      drawer.send({ id: lastId, name, request } satisfies DrawingRequest);
    });

  return {
    renderImage: (request) => draw('renderImage', request) as Promise<Buffer>,
    renderVideo: (request) => draw('renderVideo', request) as ReturnType<Renderers['renderVideo']>,
    writePrompt: (request) => draw('writePrompt', request) as Promise<string>,
    writeBatchPrompts: (request) => draw('writeBatchPrompts', request) as ReturnType<Renderers['writeBatchPrompts']>,
  };
}
