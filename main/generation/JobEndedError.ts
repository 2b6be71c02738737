/** Ends a job that the cloud has taken on: nothing more is to be had of it. Every other failure leaves it open. */
export class JobEndedError extends Error {}
