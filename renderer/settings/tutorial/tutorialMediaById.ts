/*
 * Ties the media ids used in the chapters to the imported picture files. Importing them lets the
 * bundler supply the final address of each picture, and a missing file shows up at build time. The
 * src paths written in the chapters are separate strings and don't come from here.
 */
import imageGenerationQueue from '../../assets/tutorial/image-generation-queue.webp';
import imageGenerationWorkspace from '../../assets/tutorial/image-generation-workspace.webp';
import infiniteCanvasWorkflow from '../../assets/tutorial/infinite-canvas-workflow.webp';
import personalCanvasAiEdit from '../../assets/tutorial/personal-canvas-ai-edit.webp';
import settingsUpdatesHelp from '../../assets/tutorial/settings-updates-help.webp';
import tutorialCenterOverview from '../../assets/tutorial/tutorial-center-overview.webp';
import videoGenerationQueue from '../../assets/tutorial/video-generation-queue.webp';
import videoGenerationWorkspace from '../../assets/tutorial/video-generation-workspace.webp';

/** Pictures of the app's own screens, 1320 wide and cut to what a chapter is about. */
export const tutorialMediaById = {
  'image-generation-workspace': imageGenerationWorkspace,
  'image-generation-queue': imageGenerationQueue,
  'video-generation-workspace': videoGenerationWorkspace,
  'video-generation-queue': videoGenerationQueue,
  'personal-canvas-ai-edit': personalCanvasAiEdit,
  'infinite-canvas-workflow': infiniteCanvasWorkflow,
  'settings-updates-help': settingsUpdatesHelp,
  'tutorial-center-overview': tutorialCenterOverview,
};

/**
 * Derived from the keys, so a picture added to the map extends the type by itself, and removing
 * one turns typed uses of its id into compile errors.
 */
export type TutorialMediaId = keyof typeof tutorialMediaById;
