/** The cloud always has models to offer: an answer without any leaves those that are known, with their prices. */
export const takeCatalogue =
  <Model>(take: (models: Model[]) => void) =>
  (models: Model[]): void => {
    if (models.length > 0) take(models);
  };
