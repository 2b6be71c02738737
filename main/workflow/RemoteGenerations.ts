/** A paid job in the cloud that a step waits for. */
export interface ActiveRemoteGeneration {
  projectId: string;
  itemId: string;
  userId: string;
  mediaType: 'image' | 'video';
  remoteJobId: string;
}

export interface RemoteCancellation {
  cancelImageGeneration(remoteJobId: string, userId: string): Promise<void>;
  cancelVideoGeneration(remoteJobId: string, userId: string): Promise<void>;
}

/** The jobs in the cloud that workflows wait for, so that a stop reaches them. */
export class RemoteGenerations {
  readonly #cancellation: RemoteCancellation;
  readonly #activeRemoteGenerations = new Map<string, ActiveRemoteGeneration>();

  constructor(cancellation: RemoteCancellation) {
    this.#cancellation = cancellation;
  }

  set(key: string, generation: ActiveRemoteGeneration): void {
    this.#activeRemoteGenerations.set(key, generation);
  }

  delete(key: string): void {
    this.#activeRemoteGenerations.delete(key);
  }

  /** Those of one item, or of the whole project. */
  async cancelActiveRemoteGenerations(userId: string, projectId: string, itemId?: string): Promise<void> {
    const generations = [...this.#activeRemoteGenerations.values()].filter(
      (generation) =>
        generation.userId === userId &&
        generation.projectId === projectId &&
        (itemId === undefined || generation.itemId === itemId),
    );
    await Promise.all(generations.map((generation) => this.cancelRemoteGeneration(generation)));
  }

  /** A job that cannot be reached ends by itself. */
  async cancelRemoteGeneration({ mediaType, remoteJobId, userId }: ActiveRemoteGeneration): Promise<void> {
    const cancellation =
      mediaType === 'video'
        ? this.#cancellation.cancelVideoGeneration(remoteJobId, userId)
        : this.#cancellation.cancelImageGeneration(remoteJobId, userId);
    await cancellation.catch(() => undefined);
  }
}
