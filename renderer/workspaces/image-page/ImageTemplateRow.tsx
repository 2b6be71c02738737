/*
 * Feeds the shared template row from the image page's state: the chosen ids mark the cards, the
 * first of them gives the name in the heading, and a press on a card goes to the page's image
 * inputs.
 */
import { usePage, usePageState } from '../../page/usePage.ts';
import { orderedImagePresets, presetName } from '../../works/displayNames.ts';
import { imageTemplateIcon } from '../templates/templateIcons.ts';
import { TemplateRow } from '../templates/TemplateRow.tsx';

export function ImageTemplateRow() {
  const { imageInputs } = usePage();
  const selectedIds = usePageState((state) => state.imagePresetIds);
  // Cuts each progress record down to its status under the same id, so { a: { status: s, … } }
  // becomes { a: s }.
  const statuses = usePageState(({ templateProgress }) =>
    Object.fromEntries(Object.entries(templateProgress).map(([id, { status }]) => [id, status])),
  );
  return (
    <TemplateRow
      title="模板选择"
      currentName={presetName(selectedIds[0] ?? '')}
      templates={orderedImagePresets}
      selectedIds={selectedIds}
      findIcon={imageTemplateIcon}
      statuses={statuses}
      onSelect={imageInputs.selectImageTemplate}
    />
  );
}
