import { MessageCircle, WalletCards } from 'lucide-react';
import type { PaymentChannel } from '../../../shared/records/wallet.ts';

const marks = { wechat: { Icon: MessageCircle, color: '#07a35a' }, alipay: { Icon: WalletCards, color: '#1677ff' } };

/** A plain sign in the colour that people know the channel by. */
export function PaymentBrandIcon({ channel, size = 26 }: { channel: PaymentChannel; size?: number }) {
  const { Icon, color } = marks[channel];
  return <Icon size={size} color={color} aria-hidden />;
}
