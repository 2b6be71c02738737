/** What a picture of a series uses of several alternatives. */
export const inTurn = <T>(choices: readonly T[], variant: number): T => choices[variant % choices.length]!;
