/** The look is set on the same cards as everything else. */
export { SettingsCard as PersonalizationCard } from '../SettingsCard.tsx';
