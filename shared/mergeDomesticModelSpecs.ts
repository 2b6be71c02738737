import {
  DOMESTIC_IMAGE_CAPABILITIES,
  type DomesticImageModelDefinition,
  domesticImageModelDefinitions,
} from './domesticImageModels.ts';
import { uniqueValues } from './uniqueValues.ts';

/** An entry of the backend's catalogue, of which any part may be missing. */
type ModelSpec = Partial<DomesticImageModelDefinition>;

/** The shipped models, each with the backend's specification laid over it. Only a complete one opens its model. */
export function mergeDomesticModelSpecs(specs: readonly ModelSpec[]): DomesticImageModelDefinition[] {
  return domesticImageModelDefinitions.map((shipped) => {
    const spec = specs.find(({ id, provider }) => id === shipped.id && provider === shipped.provider);
    return spec ? mergeSpec(structuredClone(shipped), spec) : structuredClone(shipped);
  });
}

function mergeSpec(shipped: DomesticImageModelDefinition, spec: ModelSpec): DomesticImageModelDefinition {
  const aspectRatios = readList(spec.aspectRatios);
  const merged = {
    ...shipped,
    ...spec,
    capabilities: [...DOMESTIC_IMAGE_CAPABILITIES],
    nativeCapabilities: readList(spec.nativeCapabilities) ?? shipped.nativeCapabilities,
    seriesGenerationStrategy: spec.seriesGenerationStrategy ?? shipped.seriesGenerationStrategy,
    aspectRatios: uniqueValues(aspectRatios?.length ? aspectRatios : shipped.aspectRatios),
    // Defaults, sizes and formats belong together: shipped ones beside the backend's would not fit.
    defaultParams: { ...spec.defaultParams } as DomesticImageModelDefinition['defaultParams'],
    sizePresets: readList(spec.sizePresets) ?? [],
    generatedFormats: readList(spec.generatedFormats) ?? [],
    limits: { ...shipped.limits, ...spec.limits },
    verification: { ...shipped.verification, ...spec.verification },
  };
  const isComplete =
    Boolean(readList(spec.capabilities)?.length) &&
    merged.sizePresets.some(({ id }) => typeof id === 'string' && id === merged.defaultParams.sizePresetId) &&
    merged.generatedFormats.length > 0 &&
    isAtLeast(1, spec.limits?.maxInputImages) &&
    isAtLeast(1, spec.limits?.maxOutputImages) &&
    (merged.seriesGenerationStrategy === 'orchestrated' ||
      isAtLeast(2, spec.limits?.maxTotalInputAndOutput ?? shipped.limits.maxTotalInputAndOutput));
  const isOpened = spec.enabled === true;
  return {
    ...merged,
    enabled: isOpened && isComplete,
    disabledReason:
      isOpened && !isComplete
        ? '服务端模型规格不完整，当前模型暂未开放。'
        : (spec.disabledReason ?? shipped.disabledReason),
  };
}

function readList<Item>(value: Item[] | undefined): Item[] | undefined {
  return Array.isArray(value) ? [...value] : undefined;
}

/** A number sent as text counts as missing. */
function isAtLeast(minimum: number, value: number | undefined): boolean {
  return Number.isFinite(value) && value! >= minimum;
}
