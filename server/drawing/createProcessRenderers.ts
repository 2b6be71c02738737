import type { Renderers } from '../render/contract.ts';
import type { DrawingRequest } from './answerDrawingRequests.ts';
import { DrawingProcess } from './DrawingProcess.ts';

/**
 * Draws in a process of its own, since drawing takes whole seconds of computing, in which the server has to answer.
 * `command` starts a program that calls `answerDrawingRequests`.
 */
export function createProcessRenderers(command: string[]): Renderers {
  let drawer: DrawingProcess | null = null;
  const draw = (name: DrawingRequest['name'], request: object, signal?: AbortSignal): Promise<unknown> => {
    if (!drawer?.isOpen) drawer = new DrawingProcess(command);
    return drawer.draw(name, request, signal);
  };
  return {
    renderImage: (request, signal) => draw('renderImage', request, signal) as Promise<Buffer>,
    renderVideo: (request, signal) => draw('renderVideo', request, signal) as ReturnType<Renderers['renderVideo']>,
    writePrompt: (request) => draw('writePrompt', request) as Promise<string>,
    writeBatchPrompts: (request) => draw('writeBatchPrompts', request) as ReturnType<Renderers['writeBatchPrompts']>,
  };
}
