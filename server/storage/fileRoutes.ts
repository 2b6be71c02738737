/*
 * Hands uploads and downloads to `assets` together with their query, which carries what the
 * address was signed with.
 */
import { Reply } from '../http/Reply.ts';
import type { Routes } from '../http/routes.ts';
import type { Services } from '../createServices.ts';

/** The storage behind the signed addresses; no sign-in is needed. */
export const fileRoutes = ({ assets, files }: Services): Routes => ({
  'PUT /files/*': async (call) => {
    await assets.receive(call.parts[0] ?? '', call.query, call.stream());
    return {};
  },
  'GET /files/*': ({ parts: [id = ''], query }) => {
    // The address names the asset; its record tells which file to send.
    const asset = assets.findForDownload(id, query);
    return Reply.file(files.path(asset.file), asset.mime_type);
  },
});
