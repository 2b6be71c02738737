/** How long the backend may keep the app waiting, in milliseconds. What a caller may set otherwise begins with these. */
export const timeLimits = {
  connection: 10_000,
  /** While nothing moves on the line. */
  silence: 60_000,
  /** The same for calls that a model answers, which may think for two minutes. */
  thinking: 180_000,
  /** Everything signed in waits for a refresh, so a dead line must not hold it for minutes. */
  refresh: 30_000,
  /** For one call about a paid job, or about the account's name and picture, while nothing moves. */
  call: 30_000,
  /** The same for a file that a job has made. */
  file: 120_000,
  /** How long the creation of a job is repeated, or a broken download taken up again. */
  repetition: 60_000,
  /** The same for a prompt. */
  promptRepetition: 135_000,
};
