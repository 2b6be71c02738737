/*
 * Composes the page's first state from three parts: what belongs to the user, what this device
 * remembers, and fixed starting values. The user's part is a function of its own, so that a
 * sign-out can put back exactly those fields and leave layout, preferences and catalogues alone.
 * The image settings are likewise a separate part, derived from the device's choices.
 */
import { domesticImageModelDefinitions } from '../../shared/domesticImageModels.ts';
import type { AppState, DeviceChoices, Loadable } from './AppState.ts';

/**
 * Neither loading nor failed, as nothing has been asked for. The caller picks the empty value:
 * readers of transactionPage must expect null, those of dailyUsage get a list.
 */
const notLoaded = <Value>(value: Value): Loadable<Value> => ({ value, isLoading: false, error: '' });

/** Empty of everything that belongs to a user: the state at the start and after a sign-out. */
export function createUserState() {
  // Each call makes new arrays, sets and objects, so the state after a sign-out shares nothing
  // with the one before. The wallet is null rather than zero because other code takes null for a
  // balance that isn't known yet, and asks for it again.
  return {
    session: null,
    isSessionOver: false,
    wallet: null,
    transactions: [],
    transactionPage: notLoaded(null),
    dailyUsage: notLoaded([]),
    usageAnalytics: notLoaded(null),
    historyJobs: [],
    isHistoryRead: false,
    trashedJobs: [],
    galleryItems: [],
    selectedGalleryIds: [],
    galleryPosition: { index: 0, offset: 0 },

    imagePresetIds: ['custom'],
    imagePrompt: '',
    importedImages: [],
    activeImagePath: null,
    referenceImages: [],
    ratioAdaptationMode: 'none',
    ratioAdaptedImages: {},
    activeImageJob: null,
    imageResults: [],
    imageFailures: [],
    dismissedImagePaths: new Set(),
    dismissedFailureKeys: new Set(),
    imageQueue: [],

    videoPrompt: '',
    videoPresetId: 'custom',
    firstFrames: [],
    activeFirstFramePath: null,
    activeVideoJob: null,
    videoResults: [],
    dismissedVideoPaths: new Set(),
    videoQueue: [],

    obstacle: null,
    isGeneratingImages: false,
    isGeneratingVideo: false,
    currentImageJobId: null,
    currentVideoJobId: null,
    currentVideoRequestId: null,
    templateProgress: {},
    videoProgress: null,
    domesticQuote: notLoaded(null),
    videoQuote: notLoaded(null),
    exportPhase: 'idle',
    exportedImages: null,
    exportedVideos: null,
    isRefreshing: false,
    typedItemId: null,
    extendedImagePath: null,
    outpaintModels: notLoaded([]),
    outpaintModelKey: '',
    outpaintQuote: null,
    isOutpaintBusy: false,
    outpaintTasks: {},

    activeCanvasProjects: { personal: null, infinite: null },
    repairSource: null,

    exportNotice: null,
    deleteTarget: null,
    promptGenerator: null,
    imagePreview: null,
    videoPreview: null,
    imageConfirmMode: null,
    videoConfirmMode: null,
    isImageQueueOpen: false,
    isVideoQueueOpen: false,
    isOutpaintConfirmOpen: false,
    isTutorialOpen: false,
    isFeedbackOpen: false,
    configPanel: null,
  } satisfies Partial<AppState>;
}

/** How the image workspace begins, as the settings have it. */
export function createStartupImageSettings({ startupModel, preferences }: DeviceChoices) {
  // The model comes from startupModel, everything else from the generation preferences.
  const { generation } = preferences;
  return {
    imageProviderId: startupModel.providerId,
    imageModelId: startupModel.modelId,
    imageAspectRatio: generation.defaultAspectRatio,
    imageQuality: generation.defaultQuality,
    imageSizePresetId: generation.defaultSizePresetId,
    imageOutputCount: generation.defaultOutputCount,
  } satisfies Partial<AppState>;
}

/** The whole state as the page starts. */
export function createAppState(device: DeviceChoices): AppState {
  // The domestic models start from the built-in definitions, copied into a new list, while the
  // managed ones stay empty until the cloud has answered.
  return {
    ...createUserState(),
    ...device,
    page: 'image',
    personalCenterTab: 'overview',
    canvasDirty: { personal: false, infinite: false },
    isInfiniteGenerationActive: false,

    ...createStartupImageSettings(device),
    imageCapability: 'image_to_image_single',

    videoProviderId: 'aliyun',
    videoModelId: 'happyhorse-1.1-i2v',
    videoAspectRatio: '16:9',
    videoDurationSeconds: 5,
    videoResolution: '720p',
    videoAudio: true,

    managedImageModels: [],
    domesticImageModels: [...domesticImageModelDefinitions],
    managedVideoModels: [],
    promptConfig: null,
    areImageCataloguesLoaded: false,

    toast: { text: '', tone: 'normal', key: 0 },
    confirmation: null,
  };
}
