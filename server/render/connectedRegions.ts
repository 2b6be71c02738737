/** The pixels that touch each other sideways or up and down, as one list for each region of a mask. */
export function connectedRegions(mask: Uint8Array, width: number): number[][] {
  const met = new Uint8Array(mask.length);
  const regions: number[][] = [];
  for (let start = 0; start < mask.length; start++) {
    if (!mask[start] || met[start]) continue;
    const region = [start];
    met[start] = 1;
    const visit = (at: number) => {
      if (!mask[at] || met[at]) return;
      met[at] = 1;
      region.push(at);
    };
    for (let next = 0; next < region.length; next++) {
      const at = region[next]!;
      const x = at % width;
      if (x > 0) visit(at - 1);
      if (x < width - 1) visit(at + 1);
      if (at >= width) visit(at - width);
      if (at < mask.length - width) visit(at + width);
    }
    regions.push(region);
  }
  return regions;
}
