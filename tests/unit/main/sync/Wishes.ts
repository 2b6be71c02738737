interface Wish {
  thing: string;
  place: string;
}

/** What the user of several computers has wanted, and what of it nobody who knew it has overruled since. */
export class Wishes {
  /** Answers got lost: a state that nobody needs any more may stay as a copy. */
  isUncertain = false;
  readonly #known = new Map<string, Set<Wish>>();
  readonly #open = new Set<Wish>();
  readonly #texts = new Map<string, 'wanted' | 'overruled'>();
  readonly #wholes = new Map<string, string>();
  readonly #worked = new Set<string>();
  readonly #doomed = new Set<string>();
  readonly #sent = new Set<string>();

  #knownTo(computer: string): Set<Wish> {
    const known = this.#known.get(computer) ?? new Set();
    this.#known.set(computer, known);
    return known;
  }

  /** Overrules what was known there of the same thing. */
  add(computer: string, thing: string, place: string): void {
    const known = this.#knownTo(computer);
    for (const wish of known) if (wish.thing === thing) this.#open.delete(wish);
    const wish = { thing, place };
    known.add(wish);
    this.#open.add(wish);
  }

  /** In the recycle bin, the whole takes its parts along. */
  join(part: string, whole: string): void {
    this.#wholes.set(part, whole);
  }

  /** What a computer takes into its exchange with the cloud. */
  begin(computer: string): Set<Wish> {
    return new Set(this.#knownTo(computer));
  }

  exchange(computer: string, brought: Set<Wish>): void {
    const [cloud, known] = [this.#knownTo('cloud'), this.#knownTo(computer)];
    for (const wish of brought) {
      cloud.add(wish);
      // The files of results in the bin stay at home.
      if (this.#open.has(wish) && wish.place === 'active') this.#sent.add(wish.thing);
    }
    for (const wish of cloud) known.add(wish);
  }

  /** The cloud has it, as far as this computer knows. */
  isSafe(thing: string, computer: string): boolean {
    const isKnown = [...this.#knownTo(computer)].some((wish) => wish.thing === thing);
    return isKnown && this.#sent.has(thing) && !this.isDoomed(thing);
  }

  /** Deleted for good somewhere, if only by half: its file can't be asked for any more. */
  doom(thing: string): void {
    this.#doomed.add(thing);
  }

  isDoomed(thing: string): boolean {
    return this.#doomed.has(thing);
  }

  write(text: string): void {
    this.#texts.set(text, 'wanted');
  }

  /** Somebody who saw the text has changed or deleted it. */
  overrule(text: string): void {
    this.#texts.set(text, 'overruled');
  }

  /** A queue has grown under it, which the one who deletes the text may not know. */
  keepOnly(text: string): void {
    this.#worked.add(text);
  }

  judgeTexts(found: string[]): string[] {
    const complaints: string[] = [];
    for (const [text, state] of this.#texts) {
      const count = found.filter((other) => other === text).length;
      if (state === 'wanted' && count === 0) complaints.push(`canvas ${text} is lost`);
      if (state === 'wanted' && count > 1) complaints.push(`canvas ${text} is there ${count} times`);
      if (state === 'overruled' && count > 0 && !this.isUncertain && !this.#worked.has(text))
        complaints.push(`canvas ${text} is back`);
    }
    return complaints;
  }

  judgePlaces(found: Map<string, string>): string[] {
    const complaints: string[] = [];
    const things = new Set([...this.#open].map(({ thing }) => thing).filter((thing) => !thing.startsWith('work')));
    for (const thing of things) {
      const listPlaces = (wanted?: string) =>
        [...this.#open].flatMap((wish) => (wish.thing === wanted ? wish.place : []));
      const ofWhole = listPlaces(this.#wholes.get(thing));
      const wanted = [
        ...listPlaces(thing).flatMap((place) => (place === 'with its work' ? ofWhole : place)),
        ...ofWhole.filter((place) => place === 'bin'),
      ];
      const place = found.get(thing) ?? (thing.startsWith('pin') ? 'unpinned' : 'gone');
      if (this.isDoomed(thing) || wanted.includes(place)) continue;
      complaints.push(`${thing} is ${place}, wanted ${wanted.join(' or ')}`);
    }
    return complaints;
  }
}
