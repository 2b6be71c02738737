import { createPathPattern, matchPath } from '../http/routes.ts';

export interface FaultRule {
  match?: {
    method?: string;
    /** "*" stands for one part. */
    path?: string;
    user?: string;
  };
  /** How many requests pass first. */
  skip?: number;
  /** How many requests it hits; 1 when absent. */
  times?: number;
  action: FaultAction;
}

export interface FaultAction {
  /** Answer this much later; the work is done first. */
  delayMs?: number;
  /** This answer, and nothing is done. */
  status?: number;
  body?: unknown;
  headers?: Record<string, string>;
  /** Cut the connection before the work, after it, or in the middle of the answer. */
  drop?: 'before' | 'after' | 'middle';
  /** Never answer; nothing is done. */
  hang?: boolean;
  /** Members that replace those of the true answer. */
  patch?: Record<string, unknown>;
  /** Spoil the file that is sent. */
  bytes?: 'corrupt' | 'short' | 'other-type';
}

/** The things that shall go wrong, in the order in which they were asked for. */
export class Faults {
  #rules: (Required<FaultRule> & { userId?: string })[] = [];

  /** `userId` is the user that the rule names. */
  add(rule: FaultRule, userId?: string): void {
    this.#rules.push({ match: {}, skip: 0, times: 1, ...rule, userId });
  }

  clear(): void {
    this.#rules = [];
  }

  take(method: string, path: string, userId: string): FaultAction {
    const rule = this.#rules.find(
      ({ match, userId: wanted = userId }) =>
        wanted === userId &&
        (match.method ?? method) === method &&
        (match.path === undefined || matchPath(createPathPattern(match.path), path) !== null),
    );
    if (!rule) return {};
    if (rule.skip > 0) {
      rule.skip -= 1;
      return {};
    }
    rule.times -= 1;
    if (rule.times <= 0) this.#rules = this.#rules.filter((one) => one !== rule);
    return rule.action;
  }
}
