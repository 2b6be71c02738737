/*
 * Answers the two model lists straight from the catalogue, keeping cloud and managed image models
 * in separate members.
 */
import type { Routes } from '../http/routes.ts';
import type { Services } from '../createServices.ts';

export const catalogueRoutes = ({ catalogue }: Services): Routes => ({
  'GET /api/models/images': () => ({
    capabilitiesVersion: 2,
    items: catalogue.cloudImageModels,
    domesticItems: catalogue.managedImageModels,
  }),
  'GET /api/models/videos': () => ({ items: catalogue.videoModels }),
});
