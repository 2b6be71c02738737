/*
 * Renders wallet transactions as a list, with a label for the type, a few facts and a signed
 * amount, or a short notice when there are none. The helpers for label and amount are exported and
 * work without the component.
 */
import { formatCredits } from '../../../shared/creditPricing.ts';
import { getOwnValue } from '../../../shared/getOwnValue.ts';
import type { WalletTransaction } from '../../../shared/records/wallet.ts';
import { formatLocalTime } from '../../utils/formatLocalTime.ts';
import { uiTexts } from '../../ui/uiTexts.ts';
import { providerDisplayName } from '../../works/displayNames.ts';
import styles from './TransactionList.module.css';

const typeLabels: Record<string, string> = {
  recharge: uiTexts.rechargeIncome,
  usage: uiTexts.usageExpense,
  refund: '退款撤回',
  expiry: '月卡到期',
};

/**
 * A type missing from the table is described as an adjustment rather than left blank.
 */
export const describeTransactionType = ({ type }: Pick<WalletTransaction, 'type'>): string =>
  getOwnValue(typeLabels, type) ?? uiTexts.adjustmentTransaction;

export function formatSignedPoints(points: number): string {
  // The sign is added by hand and the number formatted without it: -250 gives "-" followed by
  // formatCredits(250). Zero gets no sign.
  const sign = points > 0 ? '+' : points < 0 ? '-' : '';
  return sign + formatCredits(Math.abs(points));
}

export function TransactionList({ transactions }: { transactions: readonly WalletTransaction[] }) {
  if (transactions.length === 0) return <p className={styles.empty}>{uiTexts.noTransactions}</p>;
  // data-income is undefined for negative amounts because React would write false out as text and
  // leave the attribute present. Zero is marked as well.
  return (
    <ul className={styles.list}>
      {transactions.map((entry) => (
        <li key={entry.id}>
          <div>
            <strong>{describeTransactionType(entry)}</strong>
            <p className="faint">{formatLocalTime(entry.createdAt)}</p>
          </div>
          <Fact name={uiTexts.transactionProvider} value={entry.providerId && providerDisplayName(entry.providerId)} />
          <Fact name={uiTexts.usedModel} value={entry.modelId} />
          <Fact name={uiTexts.transactionTask} value={entry.jobId?.slice(0, 8)} />
          <Fact name={uiTexts.transactionNote} value={entry.note} />
          <strong className={styles.amount} data-income={entry.amountCents >= 0 || undefined}>
            {formatSignedPoints(entry.amountCents)}
          </strong>
        </li>
      ))}
    </ul>
  );
}

function Fact({ name, value }: { name: string; value: string | undefined }) {
  // The dash covers both undefined and an empty string; the title keeps the bare value.
  return (
    <div title={value}>
      <p className="faint">{name}</p>
      <p className="one-line">{value || '-'}</p>
    </div>
  );
}
