import type { WorkflowSettings } from '../../shared/records/workflow.ts';

// A workflow's settings also tell whether its runner and its watched folder are at work on this computer. Settings that
// come from a version or another computer must never start either of them: both spend money.

/** The settings with everything at rest, as they leave this computer. */
export function restWorkflow(settings: WorkflowSettings): WorkflowSettings {
  return {
    ...settings,
    ...(settings.runnerIntent === 'running' && { runnerIntent: 'paused' }),
    ...(settings.watchEnabled && { watchEnabled: false }),
  };
}

/** Takes settings from elsewhere over, while what is at work here stays at work. */
export function adoptWorkflowSettings(received: WorkflowSettings, own?: WorkflowSettings): WorkflowSettings {
  const isWatching = own?.watchEnabled && own.watchDirectory === received.watchDirectory;
  return {
    ...restWorkflow(received),
    ...(own?.runnerIntent === 'running' && { runnerIntent: 'running' }),
    ...(isWatching && { watchEnabled: true }),
  };
}
