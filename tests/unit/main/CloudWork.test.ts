/*
 * Lets the app quit while the cloud does not answer, on fake timers, and checks in which order the
 * services are told.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { CloudWork, type CloudWorkDependencies } from '../../../main/CloudWork.ts';

test('a quit tells a silent cloud everything, and waits for it only once', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const told: string[] = [];
  const tell = (name: string, patience?: number) => (): Promise<void> => {
    told.push(name);
    // Without a patience the promise stays pending for good; 'stops' settles after 2000 ms.
    return new Promise((resolve) => patience && setTimeout(resolve, patience));
  };
  const cloudWork = new CloudWork({
    accountService: { getSession: () => ({ userId: 'anna' }) },
    backendClient: { markOffline: tell('offline') },
    cloudLibrarySyncService: { syncNow: tell('changes') },
    productShotService: { suspendUser: tell('stops', 2000) },
    videoGenerationService: { suspendUser: async () => {} },
    aiRatioAdaptationService: { suspendUser: () => {} },
    canvasWorkflowRunner: { suspendUser: () => {} },
  } as unknown as CloudWorkDependencies);
  const prepared = cloudWork.prepareForShutdown();
  // Both are told before any time has passed, so neither waits for the other.
  expect(told).toEqual(['stops', 'changes']);
  // The quit has to be over by 2500 ms although 'changes' and 'offline' do not settle.
  await vi.advanceTimersByTimeAsync(2500);
  await prepared;
  expect(told).toEqual(['stops', 'changes', 'offline']);
});
