import type { CanvasContext } from './CanvasContext.ts';

export type RunGuards = ReturnType<typeof createRunGuards>;

/** Keeps edits, project changes and runs out of each other's way. The refusals tell the user why. */
export function createRunGuards({ store, localGenerations, showCanvasMessage }: CanvasContext) {
  function hasLocalGenerations(projectId = store.get().project.id): boolean {
    return [...localGenerations.values()].some((generation) => generation.projectId === projectId);
  }

  function refuseWhileLocalGenerations(action: string): boolean {
    if (!hasLocalGenerations()) return false;
    showCanvasMessage(`单节点生成仍在处理中；请等待完成或先取消，再${action}。`);
    return true;
  }

  function refuseDuringRunTransition(action: string): boolean {
    if (!store.get().runTransitionActive) return false;
    showCanvasMessage(`正在切换工作流运行状态，请稍候再${action}。`);
    return true;
  }

  /** False when another one is under way; otherwise `endRunTransition` must follow. */
  function beginRunTransition(): boolean {
    if (store.get().runTransitionActive) return false;
    store.set({ runTransitionActive: true });
    return true;
  }

  const endRunTransition = (): void => store.set({ runTransitionActive: false });

  return {
    hasLocalGenerations,
    refuseWhileLocalGenerations,
    refuseDuringRunTransition,
    beginRunTransition,
    endRunTransition,
  };
}
