/** For work that was changed on two computers at the same time: one version goes on, and the other stays as a copy. */
export const describeDivision = (title: string, copyTitle: string, whose: '这里' | '那里' = '这里'): string =>
  `“${title}”也在另一台电脑上修改过，${whose}的修改已另存为“${copyTitle}”。`;
