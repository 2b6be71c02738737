/*
 * Reads and checks the requests of the cloud library and hands them to library and assets. Files
 * come first: each is announced and completed as an asset, and only then can an item name it,
 * because a put is refused while a file of its payload is absent. Items can be listed by change
 * number, put, moved to the recycle bin and back, or purged, and single pictures of an item have
 * routes of their own.
 */
import type { Call } from '../http/Call.ts';
import { readChoice, readOptionalText, readText, readTexts, readWhole } from '../http/jsonRecords.ts';
import { HttpError, malformed, notFound } from '../http/HttpError.ts';
import type { Routes } from '../http/routes.ts';
import type { Services } from '../createServices.ts';

const mebibyte = 1024 * 1024;
/**
 * For the JSON body of one item, whose files are uploaded apart from it and fall under the two
 * limits below.
 */
const itemLimit = 64 * mebibyte;
const fileLimit = 50 * mebibyte;
const videoLimit = 512 * mebibyte;

export const libraryRoutes = (services: Services): Routes => ({
  ...itemRoutes(services),
  ...resultRoutes(services),
  ...assetRoutes(services),
});

const itemRoutes = ({ library }: Services): Routes => ({
  'GET /api/library/status': () => ({ enabled: true }),
  'GET /api/library/sync': ({ userId, query }) => {
    const [cursor, limit] = [Number(query.get('cursor') ?? 0), Number(query.get('limit') ?? 100)];
    // Text that isn't a number becomes NaN and is refused like a fraction or a limit of 0. A limit
    // of 500 is merely cut to 100 below, so callers must go by hasMore and not by the number of
    // items.
    if (!Number.isSafeInteger(cursor) || !Number.isSafeInteger(limit) || limit < 1) throw malformed();
    return library.listChanges(userId, cursor, Math.min(limit, 100));
  },
  'PUT /api/library/items/*': async (call) => {
    const body = await call.readJson(itemLimit);
    return library.put(call.userId, call.parts[0] ?? '', {
      kind: readChoice(body, 'kind', ['history_job', 'gallery_item', 'canvas_project']),
      title: readText(body, 'title'),
      mediaType: readChoice(body, 'mediaType', ['image', 'video', 'canvas']),
      sourceEntityId: readText(body, 'sourceEntityId'),
      expectedRevision: readWhole(body, 'expectedRevision'),
      payload: body.payload ?? null,
      assetIds: readTexts(body, 'assetIds'),
    });
  },
  'DELETE /api/library/items/*': ({ userId, parts: [id = ''] }) => library.setTrashed(userId, id, true),
  'POST /api/library/items/*/restore': ({ userId, parts: [id = ''] }) => library.setTrashed(userId, id, false),
  'DELETE /api/library/items/*/permanent': async ({ userId, parts: [id = ''] }) => {
    // Purging an item that the library doesn't know does nothing, so it gets the same empty
    // answer.
    await library.purge(userId, id);
    return {};
  },
});

/**
 * Single pictures of a job. The item itself changes with the app's next push of the job; a revision told here would let
 * that push overwrite what another device has done meanwhile, so it is always 0, which the app ignores.
 */
const resultRoutes = ({ library }: Services): Routes => {
  // The picture is named in the body, by asset id or digest; of the path only the item's id is
  // used. Gives undefined when the item is unknown or no ready library asset matches.
  const findPicture = async (call: Call): Promise<string | undefined> => {
    const body = await call.readJson();
    const [itemId = ''] = call.parts;
    return library.findPicture(
      call.userId,
      itemId,
      readOptionalText(body, 'assetId'),
      readOptionalText(body, 'sha256'),
    );
  };
  // Changes nothing in the library: it only tells whether the picture is there, and answers the
  // given status if so.
  const move = (status: string) => async (call: Call) => {
    const assetId = await findPicture(call);
    return { itemRevision: 0, assetId, status: assetId ? status : 'missing' };
  };
  const path = '/api/library/items/*/results/*';
  return {
    [`POST ${path}/trash`]: move('trashed'),
    [`POST ${path}/restore`]: move('restored'),
    // What isn't here counts as purged: any other answer would leave the picture in the recycle bin for ever.
    [`DELETE ${path}/permanent`]: async (call) => {
      const assetId = await findPicture(call);
      // The picture is only given up here: its file stays as long as an item of the user still
      // lists the asset. A repeated call no longer finds it, skips this step and still answers
      // 'purged'.
      if (assetId) await library.purgePicture(call.userId, assetId);
      return { itemRevision: 0, assetId, status: 'purged' };
    },
  };
};

const assetRoutes = ({ assets }: Services): Routes => ({
  'POST /api/library/assets/uploads': async (call) => {
    const body = await call.readJson();
    const mimeType = readText(body, 'mimeType');
    const sizeBytes = readWhole(body, 'sizeBytes');
    // The declared type picks the limit, so 60 MiB pass as a video but not as a picture. Checked
    // before announcing, so that a refused file leaves no asset.
    if (sizeBytes > (mimeType.startsWith('video/') ? videoLimit : fileLimit)) {
      throw new HttpError(413, '作品文件过大，无法同步到云端。');
    }
    return assets.announce(call.userId, {
      purpose: 'library',
      role: readText(body, 'role'),
      mimeType,
      originalName: readText(body, 'originalName'),
      sizeBytes,
      sha256: readText(body, 'sha256'),
    });
  },
  'POST /api/library/assets/*/complete': async (call) => {
    const uploadToken = readText(await call.readJson(), 'uploadToken');
    const { id, role, sha256, status } = await assets.complete(call.userId, call.parts[0] ?? '', uploadToken);
    return { id, role, sha256, status };
  },
  'GET /api/library/assets/*/download': ({ userId, parts: [id = ''] }) => {
    const asset = assets.get(userId, id);
    // Assets that are given up can still be downloaded, because an item may go on showing them
    // until its next change.
    if (asset.status === 'pending' || asset.status === 'purged') throw notFound();
    return {
      url: assets.createDownloadAddress(id),
      sizeBytes: asset.size_bytes,
      sha256: asset.sha256,
      mimeType: asset.mime_type,
      originalName: asset.original_name,
    };
  },
});
