/**
 * What can keep the app from something with which nothing is wrong: nobody is signed in, the line is cut, the cloud is
 * busy, the disk takes nothing, the credits are used up, or it costs more by now than the user has agreed to. A failure
 * that names none of them is the wish's own.
 */
export type Obstacle = 'session' | 'line' | 'cloud' | 'disk' | 'credits' | 'price';

/** A failure that says what stands in the way. Every failure of a request that the page makes is one. */
export class ObstacleError extends Error {
  readonly obstacle: Obstacle | undefined;

  constructor(obstacle: Obstacle | undefined, message: string, options?: ErrorOptions) {
    super(message, options);
    this.obstacle = obstacle;
  }
}

/** What a failure names as being in the way, also after its way from the main process to the page. */
export const readObstacle = (error: unknown): Obstacle | undefined =>
  (error as Partial<ObstacleError> | null | undefined)?.obstacle;

/** What only the user can end: credits have to be bought, and a higher price agreed to. */
type LastingObstacle = 'credits' | 'price';

export const isLasting = (obstacle: Obstacle | null | undefined): obstacle is LastingObstacle =>
  obstacle === 'credits' || obstacle === 'price';

/** What work waits for until it is gone, and then goes on. */
export type PassingObstacle = Exclude<Obstacle, LastingObstacle>;

export const isPassing = (obstacle: Obstacle | null | undefined): obstacle is PassingObstacle =>
  typeof obstacle === 'string' && !isLasting(obstacle);

/** What the user reads meanwhile. */
export const waitingTexts: Record<PassingObstacle, string> = {
  session: '登录已过期，重新登录后会自动继续。',
  line: '暂时无法连接云端，恢复连接后会自动继续。',
  cloud: '云端服务暂时繁忙，恢复后会自动继续。',
  disk: '磁盘已满或无法写入，恢复后会自动继续。',
};

/** For an answer of the cloud outside 2xx; undefined when it refuses the request itself. */
export function findStatusObstacle(status: number): Obstacle | undefined {
  if (status < 400) return 'line'; // a redirect comes from a proxy
  if (status === 401) return 'session';
  if (status === 402) return 'credits';
  return status === 408 || status === 425 || status === 429 || status >= 500 ? 'cloud' : undefined;
}
