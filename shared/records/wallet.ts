/** Amounts in fields ending in "Cents" are whole credits here; only plans and orders carry money, in fen. */
export interface WalletSummary {
  userId: string;
  balanceCents: number;
  availableCents: number;
  reservedCents: number;
  refundPendingCents: number;
  monthlyRefundPending: boolean;
  usedCents: number;
  totalRechargedCents: number;
  permanentCents: number;
  monthlyCents: number;
  totalGrantedCents: number;
  monthlyGrantedCents: number;
  monthlyReservedCents: number;
  monthlyExpiresAt: string | null;
  todayUsedPoints?: number;
  todayUsageCount?: number;
  /** The day that the two counts belong to. */
  usageDate?: string;
  currency: 'CNY';
  updatedAt: string;
}

export interface WalletTransaction {
  id: string;
  userId: string;
  /** "recharge", "usage", "refund", "expiry"; any other shows as an adjustment. */
  type: string;
  /** Signed change in credits: negative for usage. */
  amountCents: number;
  balanceAfterCents: number;
  providerId?: string;
  modelId?: string;
  jobId?: string;
  note?: string;
  createdAt: string;
}

export type WalletTransactionFilter = 'all' | 'recharge' | 'usage';

export interface WalletTransactionQuery {
  page?: number;
  pageSize?: number;
  type?: WalletTransactionFilter;
  /** One day as YYYY-MM-DD in Beijing time. */
  date?: string;
}

export interface WalletTransactionPage {
  items: WalletTransaction[];
  page: number;
  pageSize: number;
  total: number;
  totalPages: number;
  timezone: string;
  filters: { date?: string; type: WalletTransactionFilter };
  partial: boolean;
}

export interface DailyUsageTransactions {
  items: WalletTransaction[];
  date?: string;
}

export interface UsageStats {
  usedPoints: number;
  usageCount: number;
  imageCount: number;
  videoCount: number;
  imageTaskCount: number;
  videoTaskCount: number;
  taskCount: number;
}

export interface UsageAnalytics {
  timezone: string;
  source: string;
  partial: boolean;
  range: { days: number; startDate: string; endDate: string; startAt: string; endAt: string };
  summary: UsageStats & { activeDays: number };
  days: (UsageStats & { date: string })[];
  mediaBreakdown: (UsageStats & { mediaType: 'image' | 'video' | 'other' })[];
  modelBreakdown: (UsageStats & { providerId: string | null; modelId: string | null })[];
}

export type PaymentChannel = 'wechat' | 'alipay';

export interface PaymentMethod {
  channel: string;
  enabled: boolean;
  mode: string;
}

export interface PaymentPlan {
  id: string;
  type: 'points' | 'monthly';
  name: string;
  /** Price in fen. */
  amountCents: number;
  points: number;
  validityDays?: number;
}

export interface PaymentConfig {
  items?: PaymentMethod[];
  plans?: PaymentPlan[];
}

export interface PaymentOrder {
  id: string;
  orderNo: string;
  channel: string;
  /** "pending" and "processing" are open; "paid", "closed", "refund_pending", "refunded"; any other has failed. */
  status: string;
  providerStatus?: string;
  planId?: string;
  productName?: string;
  /** Price in fen. */
  amountCents: number;
  points: number;
  createdAt: string;
  expiresAt?: string;
  paidAt?: string | null;
}

export type PaymentCheckoutAction =
  | { kind: 'wechat_native'; codeUrl: string; expiresAt: string }
  | { kind: 'alipay_page'; displayMode: 'alipay_window' | 'iframe_qr'; url: string; expiresAt: string }
  | null;

export interface PaymentOrderCheckoutResult {
  order: PaymentOrder;
  checkout: PaymentCheckoutAction;
}

export interface MockPaymentConfirmation {
  order: PaymentOrder;
  wallet: WalletSummary;
  duplicate: boolean;
}

/** A rectangle of the page, in its own pixels. */
export interface EmbeddedCheckoutBounds {
  x: number;
  y: number;
  width: number;
  height: number;
}
