/** The models can't make what was asked. The message is a finished sentence for the user, who pays nothing. */
export class Refusal extends Error {}
