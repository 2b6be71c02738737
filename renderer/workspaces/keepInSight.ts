/** Called for the card of a row that becomes the chosen one; it stays in sight when the row changes its width too. */
export function keepInSight(card: HTMLElement | null) {
  if (!card?.parentElement) return undefined;
  const widths = new ResizeObserver(() =>
    card.scrollIntoView({ block: 'nearest', inline: 'nearest', behavior: 'instant' }),
  );
  widths.observe(card.parentElement);
  return () => widths.disconnect();
}
