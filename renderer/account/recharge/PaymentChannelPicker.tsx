/*
 * Offers the real payment channels as a radio group and reports the chosen one; the selection
 * itself is held by the owner.
 */
import type { PaymentChannel, PaymentMethod } from '../../../shared/records/wallet.ts';
import { ChoiceCard } from '../../ui/ChoiceCard.tsx';
import { moveFocus } from '../../ui/moveFocus.ts';
import { PaymentBrandIcon } from './PaymentBrandIcon.tsx';
import styles from './PaymentChannelPicker.module.css';
import { filterRealPaymentMethods } from './paymentPlans.ts';
import { describePaymentChannel, describePaymentMethodAvailability } from './paymentTexts.ts';

interface PaymentChannelPickerProps {
  methods: readonly PaymentMethod[];
  selectedChannel: PaymentChannel | null;
  /**
   * Makes every card unavailable; a method that is not enabled is unavailable regardless.
   */
  disabled: boolean;
  onSelect: (channel: PaymentChannel) => void;
}

/**
 * Indexed by channel, so a new payment channel needs an entry here as well as in the icon's table.
 */
const ways = { wechat: '微信 Native 扫码支付', alipay: '支付宝软件内扫码支付' };

export function PaymentChannelPicker({ methods, selectedChannel, disabled, onSelect }: PaymentChannelPickerProps) {
  // Methods that are filtered out are not drawn at all, while a real one that is disabled stays
  // visible with its availability text. With none left, a sentence replaces the group.
  const real = filterRealPaymentMethods(methods);
  if (real.length === 0) return <p className="quiet">当前没有可用的真实支付渠道。</p>;
  return (
    <div
      role="radiogroup"
      aria-label="选择支付方式"
      tabIndex={-1}
      className={styles.channels}
      onKeyDown={(event) => moveFocus(event, '[role=radio]', 'vertical')}
    >
      {real.map((method) => (
        <ChoiceCard
          key={method.channel}
          kind="radio"
          isChosen={method.channel === selectedChannel}
          isUnavailable={disabled || !method.enabled}
          name={
            <>
              <PaymentBrandIcon channel={method.channel} size={18} />
              {describePaymentChannel(method.channel)}
            </>
          }
          hint={`${describePaymentMethodAvailability(method)} · ${ways[method.channel]}`}
          onClick={() => onSelect(method.channel)}
        />
      ))}
    </div>
  );
}
