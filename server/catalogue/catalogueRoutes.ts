import type { Routes } from '../http/routes.ts';
import type { Services } from '../createServices.ts';

export const catalogueRoutes = ({ catalogue }: Services): Routes => ({
  'GET /api/models/images': () => catalogue.listImageModels(),
  'GET /api/models/videos': () => catalogue.listVideoModels(),
});
