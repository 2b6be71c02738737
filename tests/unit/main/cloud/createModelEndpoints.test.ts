/*
 * Checks how the client turns the model lists of the backend into entries the app can offer. Image
 * and video lists are read through BackendClient from a local backend whose answers are patched,
 * while single video entries go straight to normalizeManagedVideoModel. One client and one user
 * serve all tests, and nothing resets the backend in between, so the patches and the calls that
 * use them must stay paired.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { normalizeManagedVideoModel } from '../../../../main/cloud/normalizeManagedVideoModel.ts';
import { BackendClient } from '../../../../main/cloud/BackendClient.ts';
import { type StandIn, startStandIn } from '../../../doubles/startStandIn.ts';

let standIn: StandIn;
let client: BackendClient;
beforeAll(async () => {
  standIn = await startStandIn();
  client = new BackendClient(standIn.dataDir, standIn.url);
  await client.signUp({ username: 'models', password: 'long enough' });
});
afterAll(() => standIn.stop());

/**
 * Patches the answer to the call that follows. A patch left over would reach a later test: the one
 * that expects usable video models reads the same path that was emptied before.
 */
const answer = (path: string, patch: Record<string, unknown>): void =>
  standIn.control.rule({ match: { path }, action: { patch } });

// The expected triple is support, number of references and version. Under version 1 the entry's
// own claims do not count: the first model is granted one reference though it denies support, the
// second gets none though it claims it. From version 2 on, also written as text, a maximum counts
// only together with the support flag. No version becomes 0.
test.each([
  [1, { modelId: 'gpt-image-2', supportsReferenceImage: false }, [true, 1, 1]],
  [1, { modelId: 'new', supportsReferenceImage: true, maxReferenceImages: 1 }, [false, 0, 1]],
  ['2', { modelId: 'new', supportsReferenceImage: true, maxReferenceImages: 1 }, [true, 1, 2]],
  [2, { modelId: 'new', maxReferenceImages: 2 }, [false, 0, 2]],
  [null, { modelId: 'new', maxReferenceImages: 1 }, [false, 0, 0]],
])('a catalogue of version %o grants %o the reference images %o', async (capabilitiesVersion, entry, expected) => {
  answer('/api/models/images', { capabilitiesVersion, items: [entry] });
  const [model] = await client.listManagedImageModels();
  expect([model?.supportsReferenceImage, model?.maxReferenceImages, model?.catalogCapabilitiesVersion]).toEqual(
    expected,
  );
});

test('only a missing list of server-managed models is looked for among the others', async () => {
  const items = ['aliyun', 'tovira-cloud', 'volcano'].map((provider) => ({ provider }));
  answer('/api/models/images', { domesticItems: [], items });
  // An empty list is a valid answer and ends the search; only null leads to the other list, from
  // which the second provider is dropped.
  expect(await client.listDomesticImageModels()).toEqual([]);
  answer('/api/models/images', { domesticItems: null, items });
  expect(await client.listDomesticImageModels()).toEqual([items[0], items[2]]);
  answer('/api/models/videos', { items: null });
  expect(await client.listManagedVideoModels()).toEqual([]);
});

test('every video model on offer can be used', async () => {
  const models = await client.listManagedVideoModels();
  // Without this an empty list would pass the next check.
  expect(models.length).toBeGreaterThan(0);
  expect(models.filter(({ enabled }) => !enabled)).toEqual([]);
});

const video = {
  providerId: 'aliyun',
  enabled: true,
  sourceMode: 'first_frame',
  durations: [5],
  resolutions: ['720p'],
  aspectRatios: ['16:9'],
  settlementMode: 'duration_seconds',
  pricingVersion: '1',
  maxDurationSeconds: 10,
};
const incomplete = { enabled: false, disabledReason: '服务端视频模型规格不完整，当前模型暂未开放。' };

// Limits of 0 and 600 seconds are brought to 1 and 300, and of the durations only 5 and 10 remain.
// A price per second keeps its 3.7, while a reservation is cut to the whole number 3 and null
// becomes 0. A model switched off by the backend keeps the reason given there.
test.each([
  [{}, { enabled: true, defaultDurationSeconds: 5, defaultResolution: '720p', audioMode: 'none' }],
  [{ pricingVersion: 20_260_101 }, { enabled: true, pricingVersion: '20260101' }],
  [{ pricingVersion: ' ' }, incomplete],
  [{ settlementMode: 'monthly' }, { ...incomplete, settlementMode: 'duration_seconds' }],
  [
    { enabled: false, disabledReason: '维护中' },
    { enabled: false, disabledReason: '维护中' },
  ],
  [
    { minDurationSeconds: 0, maxDurationSeconds: 600, durations: [5, 5.9, 10, 400] },
    { minDurationSeconds: 1, maxDurationSeconds: 300, durations: [5, 10] },
  ],
  [{ resolutions: ['720p', '4k', '1080P'], defaultResolution: '4k' }, { resolutions: ['720p'] }],
  [{ supportsAudio: true, audioMode: 'none' }, { supportsAudio: false }],
  [
    {
      pointsPerSecondByResolution: { '720p': 3.7, '4k': 9 },
      reservationPointsByResolution: { '720p': 3.7, '1080p': -1 },
      reservationPoints: null,
    },
    {
      pointsPerSecondByResolution: { '720p': 3.7 },
      reservationPointsByResolution: { '720p': 3 },
      reservationPoints: 0,
    },
  ],
])('a video model with %o is offered with %o', (sent, expected) => {
  // toMatchObject checks only the members named in the row, but a list has to match in full.
  expect(normalizeManagedVideoModel({ ...video, ...sent })).toMatchObject(expected);
});

test('a video model of an unknown provider is left out', () => {
  // An incomplete model stays visible but disabled; one from an unknown provider yields no entry
  // at all.
  expect(normalizeManagedVideoModel({ ...video, providerId: 'elsewhere' })).toBeUndefined();
});
