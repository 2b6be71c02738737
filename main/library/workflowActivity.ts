import type { WorkflowSettings } from '../../shared/records/workflow.ts';

/**
 * Whose each setting of a workflow is; a new one doesn't compile before it stands here.
 * - `workflow`: its own, on every computer.
 * - `switch`: what this computer starts, and pays for. It leaves the computer switched off.
 * - `computer`: where this computer finds and puts its files, and what is agreed to and typed on it. It never leaves it.
 * Neither of the last two ever comes from another computer, or from a version of the workflow.
 */
const settingKinds = {
  templateId: 'workflow',
  templateLayoutVersion: 'workflow',
  maxParallelNodes: 'workflow',
  continueOnError: 'workflow',
  promptProviderId: 'workflow',
  promptModelId: 'workflow',
  groups: 'workflow',
  runnerIntent: 'switch',
  watchEnabled: 'switch',
  watchDirectory: 'computer',
  outputDirectory: 'computer',
  agreedPoints: 'computer',
  typedNodeId: 'computer',
} satisfies Record<keyof WorkflowSettings, 'workflow' | 'switch' | 'computer'>;

const isOneOf = (setting: string, ...kinds: string[]): boolean =>
  Object.hasOwn(settingKinds, setting) && kinds.includes(settingKinds[setting as keyof WorkflowSettings]);

/** Whatever record it stands in. */
export const isOfComputer = (field: string): boolean => isOneOf(field, 'computer');

/** For runs and versions, which hold the settings of their time. */
export const withoutOwnSettings = <Settings extends WorkflowSettings | undefined>(settings: Settings): Settings =>
  settings && (Object.fromEntries(Object.entries(settings).filter(([setting]) => !isOfComputer(setting))) as Settings);

/** The settings with everything at rest, as they leave this computer. */
export function restWorkflow(settings = {} as WorkflowSettings): WorkflowSettings {
  return {
    ...withoutOwnSettings(settings),
    ...(settings.runnerIntent === 'running' && { runnerIntent: 'paused' }),
    ...(settings.watchEnabled && { watchEnabled: false }),
  };
}

/** Takes settings from elsewhere over, while this computer goes on as its user has told it. */
export function adoptWorkflowSettings(received: WorkflowSettings, own?: Partial<WorkflowSettings>): WorkflowSettings {
  const ofComputer = Object.entries(own ?? {}).filter(([setting]) => isOneOf(setting, 'switch', 'computer'));
  return { ...restWorkflow(received), ...Object.fromEntries(ofComputer) };
}
