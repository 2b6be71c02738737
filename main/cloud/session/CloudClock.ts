/** Answers tell whole seconds and take a while to arrive: less than this is no difference, in milliseconds. */
const tolerance = 5000;

/** The cloud's time. This computer's clock may be wrong, so nobody compares a time from the cloud with it directly. */
export class CloudClock {
  /** By how much this computer is ahead, in milliseconds. */
  #lead = 0;

  /** Learns the time from an answer of the cloud. */
  readTime({ headers }: Response): void {
    if (headers?.get('content-type')?.startsWith('text/html')) return; // from some other machine on the way
    const lead = Date.now() - Date.parse(headers?.get('date') ?? '');
    if (Math.abs(lead - this.#lead) > tolerance) this.#lead = lead;
  }

  /** The cloud's time, in milliseconds. */
  now(): number {
    return Date.now() - this.#lead;
  }

  /** A time from the cloud as this computer's clock will show it. What is no time stays as it is. */
  toLocalTime<Time extends string | undefined>(time: Time): Time;
  toLocalTime(time: string | undefined): string | undefined {
    const moment = Date.parse(time ?? '') + this.#lead;
    return this.#lead === 0 || Number.isNaN(moment) ? time : new Date(moment).toISOString();
  }
}
