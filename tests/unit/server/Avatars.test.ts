import sharp from 'sharp';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { BackendClient } from '../../../main/cloud/BackendClient.ts';
import { type StandIn, startStandIn } from '../../doubles/startStandIn.ts';

let standIn: StandIn;
beforeAll(async () => void (standIn = await startStandIn()));
afterAll(() => standIn.stop());

test('an avatar passes the checks of the app, and an outdated page cannot overwrite it', async () => {
  const client = new BackendClient(standIn.dataDir, standIn.url);
  const { userId } = await client.signUp({ username: 'seller', password: 'secret-1' });
  expect(await client.getAccountAvatar(userId)).toMatchObject({ revision: 0, preset: 'robot' });

  // A real WebP picture is encoded, so that the client and server handle genuine image data.
  const picture = await sharp({ create: { width: 64, height: 64, channels: 3, background: 'teal' } })
    .webp()
    .toBuffer();
  const imageDataUrl = `data:image/webp;base64,${picture.toString('base64')}`;
  const custom = { userId, preset: 'custom', expectedRevision: 0, imageDataUrl } as const;
  expect(await client.updateAccountAvatar(custom)).toMatchObject({ revision: 1, imageDataUrl });
  // The same request again still names revision 0, while the avatar is at 1, so it is refused.
  await expect(client.updateAccountAvatar(custom)).rejects.toThrow('头像已在其他页面更新');
  const preset = { userId, preset: 'leaf', expectedRevision: 1 } as const;
  // Going back to a preset also drops the uploaded picture: the asset is null.
  expect(await client.updateAccountAvatar(preset)).toMatchObject({ revision: 2, preset: 'leaf', asset: null });
});
