import type { LensmoraApi } from '../../bridge/createLensmoraApi.ts';

type Methods = {
  [Name in keyof LensmoraApi as LensmoraApi[Name] extends () => () => void ? never : Name]: LensmoraApi[Name];
};
type EventName = Extract<keyof LensmoraApi, `on${string}`>;
type EventPayload<Name extends EventName> = Parameters<Parameters<LensmoraApi[Name]>[0]>[0];

export interface ScriptedBridge {
  api: LensmoraApi;
  /** Every call in order: the method's name, then its arguments. */
  calls: [string, ...unknown[]][];
  emit<Name extends EventName>(event: Name, payload: EventPayload<Name>): void;
}

/**
 * The bridge as a page test sees it: scripted methods answer, events are sent with `emit`,
 * and a method without a script fails with its name, so that no test passes by accident.
 */
export function createScriptedBridge(script: Partial<Methods> = {}): ScriptedBridge {
  const calls: ScriptedBridge['calls'] = [];
  const listeners = new Map<string, Set<(payload: unknown) => void>>();
  const local: Record<string, unknown> = {
    platform: 'linux',
    getFilePath: (file: File) => `/picked/${file.name}`,
    toFileUrl: (path: string) => `vantelo-media://file/${encodeURIComponent(path)}`,
  };
  const api = new Proxy({} as LensmoraApi, {
    get(_target, name) {
      if (typeof name !== 'string') return undefined;
      const scripted = (script as Record<string, unknown>)[name] ?? local[name];
      if (scripted !== undefined && typeof scripted !== 'function') return scripted;
      return (...args: unknown[]) => {
        if (name.startsWith('on') && !scripted) {
          const listener = args[0] as (payload: unknown) => void;
          const set = listeners.get(name) ?? new Set();
          listeners.set(name, set.add(listener));
          return () => set.delete(listener);
        }
        calls.push([name, ...args]);
        if (!scripted) return Promise.reject(new Error(`未编排的调用：${name}`));
        return (scripted as (...values: unknown[]) => unknown)(...args);
      };
    },
  });
  return {
    api,
    calls,
    emit: (event, payload) => listeners.get(event)?.forEach((listener) => listener(payload)),
  };
}
