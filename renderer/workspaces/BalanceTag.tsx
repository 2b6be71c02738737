import { canPay } from '../page/walletPoints.ts';
import { Tag } from '../ui/Tag.tsx';
import { uiTexts } from '../ui/uiTexts.ts';

interface BalanceTagProps {
  /** Null while it isn't known, like the price. */
  balance: number | null;
  cost: number | null;
}

/** Whether the credits are enough. Without a price there is nothing to say. */
export function BalanceTag({ balance, cost }: BalanceTagProps) {
  if (cost === null) return null;
  if (balance === null) return <Tag>正在读取积分余额</Tag>;
  return canPay(balance, cost) ? (
    <Tag tone="success">余额充足，请放心使用</Tag>
  ) : (
    <Tag tone="danger">{uiTexts.insufficientBalance}</Tag>
  );
}
