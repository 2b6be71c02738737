const productRole = 'the first/source image is the authoritative product subject';

const imageRoles = [
  `Input image roles: ${productRole}.`,
  "Preserve the source product's identity, category, shape, colors, markings, proportions and recognizable details.",
  'The second/reference image is a strong visual constraint for style, composition, palette, lighting direction, background treatment, framing, typography density and graphic layout; match these visible design choices closely rather than treating them as optional inspiration.',
  'Do not copy, substitute or merge the product shown in the reference image into the result.',
];

/** Tells the model which of the two images shows the product and which the style. Binding twice changes nothing. */
export function bindInfiniteCanvasReferenceStylePrompt(prompt: string): string {
  return prompt.includes(productRole) ? prompt : [...imageRoles, prompt.trim()].join(' ').trim();
}
