/** What the keyboard can reach in the manual, as in every dialog. */
export { focusableSelector as tutorialFocusableSelector } from '../../ui/useModal.ts';
