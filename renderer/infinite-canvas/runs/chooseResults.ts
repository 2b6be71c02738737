import { deriveOnce } from '../../../shared/deriveOnce.ts';
import type { WorkflowNode } from '../../../shared/records/workflow.ts';
import { uniqueValues } from '../../../shared/uniqueValues.ts';
import { nameFile } from './productResults.ts';

/** What a card would order now for a product, named as `resultWishes` name it; undefined while it lacks an input. */
export interface NodeWish {
  wish: string | undefined;
  product: string | undefined;
}

/** A picture that a card has made. */
interface Result {
  /** Of its file. */
  name: string;
  index: number;
  /** Undefined for what earlier versions have made: it counts for each. */
  product: string | undefined;
  wish: string;
  isTakenOff: boolean;
  isTicked: boolean;
  /** Whether the page expects it to be. */
  isPassed: boolean;
}

/**
 * What a card passes on follows from what it would order now: of the results of each order those that the user has ticked
 * for just that order, else the first. Until something is made for it, what was passed on last stays. Answers what changes.
 */
export function chooseResults(
  node: WorkflowNode,
  wishes: readonly NodeWish[],
  areProductsApart: boolean,
): Partial<WorkflowNode> | undefined {
  if (!node.passedResults) return undefined; // an earlier version has ticked them, and nothing was made since
  const results = listResults(node);
  const isByHand = results.some(({ isTicked, isPassed }) => isTicked !== isPassed);
  if (isByHand) return rememberTicks(node, wishes, areProductsApart);
  // A film is made from the first.
  const places = new Map(node.selectedOutputIndices?.map((index, place) => [index, place]));
  const findPlace = ({ index }: Result): number => places.get(index) ?? 0;
  const last = results.filter(({ isTicked }) => isTicked).toSorted((a, b) => findPlace(a) - findPlace(b));
  const passed = findPassed(node, results, last, wishes, areProductsApart);
  if (passed.length === last.length && passed.every((result, place) => result === last[place])) return undefined;
  const selectedOutputIndices = passed.map(({ index }) => index);
  const names = passed.map(({ name }) => name);
  return { selectedOutputIndex: selectedOutputIndices[0], selectedOutputIndices, passedResults: names };
}

function findPassed(
  { resultChoices = {}, productsTogether = [] }: WorkflowNode,
  results: readonly Result[],
  last: readonly Result[],
  wishes: readonly NodeWish[],
  areProductsApart: boolean,
): Result[] {
  const isAsked = createProductTest(wishes);
  const others = last.filter((result) => !isAsked(result));
  const answers = wishes.map((asked) => {
    const { all, wish, isMade } = findAnswer(results, asked);
    const own = all.filter(({ isTakenOff }) => !isTakenOff);
    const choice = resultChoices[wish];
    const isChosen = ({ name }: Result): boolean => choice?.includes(name) === true;
    const ticked = own.filter(({ isTicked }) => isTicked);
    const staying = isMade || ticked.length === 0 ? own.filter(isChosen) : ticked;
    // A picture of a product that isn't asked for stays while it is ticked, but doesn't come back.
    const chosen = [...staying, ...others.filter(isChosen)];
    const answer = { product: asked.product, isKnown: all.length > 0, isMade };
    if (chosen.length > 0) return { ...answer, passed: chosen };
    // Whoever unticks all wants none; whoever takes them off wants another one, but none that was there beside them.
    const lastChosen = choice?.length === 0 ? Infinity : ((choice && results.findLast(isChosen)?.index) ?? -1);
    const made = own.filter((result) => result.wish === wish && result.index > lastChosen);
    return { ...answer, passed: made.slice(0, countLastChosen(own, made[0], resultChoices)) };
  });
  if (!answers.some(({ isKnown }) => isKnown)) return [...last];
  if (areProductsApart) {
    return uniqueValues([...answers.flatMap(({ passed }) => passed), ...others]);
  }
  // Together they make one picture behind, of as many products as were last ticked for one.
  const rank = ({ product = '', isMade }: (typeof answers)[number]): number => {
    const place = productsTogether.indexOf(product);
    return place >= 0 ? place : productsTogether.length + (isMade ? 0 : 1);
  };
  const going = answers
    .filter(({ passed }) => passed.length > 0)
    .toSorted((a, b) => rank(a) - rank(b))
    .slice(0, productsTogether.length || 1);
  return uniqueValues(going.flatMap(({ passed }) => passed));
}

/** A correction changes what is shown, not with how many pictures the card behind works. */
function countLastChosen(
  results: readonly Result[],
  made: Result | undefined,
  resultChoices: Record<string, string[]>,
): number {
  const before = results.findLast(({ index, wish }) => made && index < made.index && resultChoices[wish]);
  const choice = before ? resultChoices[before.wish]! : [];
  return results.filter(({ name }) => choice.includes(name)).length || 1;
}

/** All of a product, and what counts for it: what is asked for or, until that is made, what was made last. */
function findAnswer(results: readonly Result[], { wish, product }: NodeWish) {
  const { groups, unnamed } = groupByProduct(results);
  const all = product === undefined ? results : (groups.get(product) ?? unnamed);
  const made = all.find((result) => result.wish === wish) ?? all.at(-1);
  return { all, wish: made?.wish ?? '', isMade: made !== undefined && made.wish === wish };
}

/** The results of each product, among them all that name none. Looked up once: there may be hundreds of products. */
const groupByProduct = deriveOnce((results: readonly Result[]) => {
  const groups = new Map<string, Result[]>();
  const unnamed: Result[] = [];
  for (const result of results) {
    const group = groups.get(result.product ?? '');
    if (!result.product) for (const some of [unnamed, ...groups.values()]) some.push(result);
    else if (group) group.push(result);
    else groups.set(result.product, [...unnamed, result]);
  }
  return { groups, unnamed };
});

function createProductTest(wishes: readonly Pick<NodeWish, 'product'>[]): (result: Result) => boolean {
  const products = new Set(wishes.map(({ product }) => product));
  return ({ product }) => (product ? products.has(product) || products.has(undefined) : products.size > 0);
}

/** What is ticked by hand counts for what the card is asked for now, and each picture also for what it was made for. */
export function rememberTicks(
  node: WorkflowNode,
  wishes: readonly NodeWish[] = [],
  areProductsApart = false,
): Partial<WorkflowNode> {
  const results = listResults(node);
  const ticked = results.filter(({ isTicked }) => isTicked);
  const resultChoices = { ...node.resultChoices };
  const listNames = (some: readonly Result[]): string[] => some.map(({ name }) => name);
  // Where an earlier version has unticked all, none of it is wanted.
  for (const { wish } of ticked.length > 0 || wishes.length > 0 ? ticked : results) {
    resultChoices[wish] = listNames(ticked.filter((result) => result.wish === wish));
  }
  const isAsked = createProductTest(wishes);
  const asked = ticked.filter(isAsked);
  // Once products have results of their own, the user sees none of others.
  const others = ticked.filter((result) => !isAsked(result) && !(areProductsApart && result.product));
  for (const { all, wish } of wishes.map((wanted) => findAnswer(results, wanted))) {
    if (all.length === 0) continue;
    // What was just taken off was wanted: another one takes its place.
    const chosen = all.filter(({ isTicked, isTakenOff, isPassed }) => isTicked || (isTakenOff && isPassed));
    if (chosen.length > 0 || areProductsApart || asked.length === 0) {
      resultChoices[wish] = listNames([...chosen, ...others]);
    } else {
      delete resultChoices[wish]; // others go on in its place
    }
  }
  const together = (wishes.length > 0 ? asked : ticked).flatMap(({ product }) => product ?? []);
  return {
    resultChoices,
    productsTogether: areProductsApart ? node.productsTogether : uniqueValues(together),
    passedResults: listNames(ticked),
  };
}

function listResults(node: WorkflowNode): Result[] {
  const { resultPaths = [], resultProducts = {}, resultWishes = {}, dismissedOutputIndices = [] } = node;
  const { selectedOutputIndex = 0, selectedOutputIndices = [selectedOutputIndex] } = node;
  const ticked = new Set(selectedOutputIndices);
  const passed = new Set(node.passedResults);
  const results = new Map<string, Result>();
  for (const [index, path] of resultPaths.entries()) {
    const name = nameFile(path);
    const isTakenOff = dismissedOutputIndices.includes(index);
    const isTicked = !isTakenOff && ticked.has(index);
    const isPassed = passed.has(name);
    // Two that came out alike are one file on the user's other computers.
    const twin = results.get(name);
    if (twin && !twin.isTakenOff) twin.isTicked ||= isTicked;
    else {
      const product = resultProducts[name];
      const wish = resultWishes[name] ?? '';
      results.set(name, { name, index, product, wish, isTakenOff, isTicked, isPassed });
    }
  }
  return [...results.values()];
}
