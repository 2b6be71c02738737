/** What a job was ordered as, with its prices of that moment. */
export interface Order {
  providerId: string;
  modelId: string;
  /** How many files it is to make. */
  fileCount: number;
  /** The credits for each finished file. */
  unitPoints: number;
  /** The credits held back while it runs. */
  reservedPoints: number;
}
