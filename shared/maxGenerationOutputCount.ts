/** The most images that one template may yield in one generation. */
export const maxGenerationOutputCount = 10;
