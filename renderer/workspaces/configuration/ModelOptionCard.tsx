/*
 * Shows one model as an option card, with the mark of its provider before the name. The parent
 * decides through `active` which card is the chosen one.
 */
import { ChoiceCard } from '../../ui/ChoiceCard.tsx';
import styles from './ModelOptionCard.module.css';
import { ProviderLogo } from './ProviderLogo.tsx';

interface ModelOptionCardProps {
  providerId: string;
  displayName: string;
  active: boolean;
  onClick: () => void;
}

/**
 * For a provider without a mark the span stays empty and the name still shows.
 */
export function ModelOptionCard({ providerId, displayName, active, onClick }: ModelOptionCardProps) {
  return (
    <ChoiceCard
      kind="option"
      isChosen={active}
      tooltip={`选择 ${displayName}`}
      checkTooltip="当前使用"
      className={styles.card}
      name={
        <>
          <span className={styles.mark}>
            <ProviderLogo providerId={providerId} compact />
          </span>
          {displayName}
        </>
      }
      onClick={onClick}
    />
  );
}
