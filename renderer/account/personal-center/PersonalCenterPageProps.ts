/*
 * Sets out what the personal centre needs from its surroundings: the data it shows and the
 * callbacks through which it asks for changes. The callbacks mostly return nothing; results come
 * back as new data in these props. The two batch actions return promises, so their caller can wait
 * for the end.
 */
import type {
  GenerationJob,
  ImageGenerationJob,
  ImageGenerationResult,
  TrashedGenerationJob,
  TrashedJobResult,
  VideoGenerationJob,
} from '../../../shared/records/generation.ts';
import type {
  UsageAnalytics,
  WalletSummary,
  WalletTransaction,
  WalletTransactionPage,
  WalletTransactionQuery,
} from '../../../shared/records/wallet.ts';
import type { PersonalCenterTab } from '../../page/AppState.ts';
import type { PaymentFollower } from '../recharge/createCheckout.ts';
import type { JobImage } from '../../workspaces/createHistoryActions.ts';

/** Everything that the page shows and changes belongs to what is around it. */
export interface PersonalCenterPageProps {
  /**
   * With null, the lines for used and reserved credits are left out.
   */
  wallet: WalletSummary | null;
  jobs: readonly GenerationJob[];
  /**
   * While true, `jobs` may be incomplete and the figures show a text in place of counts.
   */
  isReadingJobs?: boolean;
  trashedJobs: readonly TrashedGenerationJob[];
  /** The newest entries of the ledger. */
  transactions: readonly WalletTransaction[];
  /**
   * One page of the ledger with its totals, apart from `transactions`. It may still hold the
   * former page while the next one loads.
   */
  transactionPage: WalletTransactionPage | null;
  transactionPageLoading: boolean;
  /**
   * An empty string means that there is no error; the same goes for `usageAnalyticsError`.
   */
  transactionPageError: string;
  usageAnalytics: UsageAnalytics | null;
  usageAnalyticsLoading: boolean;
  usageAnalyticsError: string;
  activeTab: PersonalCenterTab;
  galleryPaths: ReadonlySet<string>;

  /**
   * The tab is switched only once the new value comes back as `activeTab`.
   */
  onTabChange: (tab: PersonalCenterTab) => void;
  /**
   * Called with the length of the range whenever the ledger is opened, its range changes or a
   * failed load is retried.
   */
  onLoadUsageAnalytics: (days: number) => void;
  onLoadTransactionPage: (query: WalletTransactionQuery) => void;
  onRecharged: (wallet: WalletSummary) => void;
  payments?: PaymentFollower;

  onRefresh: () => void;
  onStop: (job: GenerationJob) => void;
  onTrash: (jobId: string) => void;
  onTrashImage: (job: ImageGenerationJob, result: ImageGenerationResult) => void;
  /** `sequence` is what the preview browses through. */
  onSelectImage: (job: ImageGenerationJob, result: ImageGenerationResult, sequence: JobImage[]) => void;
  onSelectVideo: (job: VideoGenerationJob) => void;
  onRegenerateImage: (job: ImageGenerationJob) => void;
  onAddImageToGallery: (job: ImageGenerationJob, result: ImageGenerationResult) => void;
  onAddToGallery: (job: GenerationJob) => void;
  onExportImage: (job: ImageGenerationJob, result: ImageGenerationResult) => void;
  onExport: (job: GenerationJob) => void;
  /**
   * Answers how many images were deleted and how many were not, so a partial failure can be told
   * from a full success.
   */
  onBatchDeleteImages: (
    images: JobImage[],
    purgeFromRecycleBin: boolean,
  ) => Promise<{ deleted: number; failed: number }>;
  onBatchExportImages: (images: JobImage[]) => Promise<unknown>;

  onRestore: (jobId: string) => void;
  /**
   * Takes the whole job, whereas `onRestore` needs just its id.
   */
  onDeleteForever: (job: GenerationJob) => void;
  onRestoreImage: (jobId: string, resultId: string) => void;
  onDeleteImageForever: (job: ImageGenerationJob, entry: TrashedJobResult) => void;
}
