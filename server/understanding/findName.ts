/** The first name whose words are in a text. */
export const findName = <Name extends string>(text: string, names: Record<Name, RegExp>): Name | undefined =>
  (Object.entries(names) as [Name, RegExp][]).find(([, words]) => words.test(text))?.[0];
