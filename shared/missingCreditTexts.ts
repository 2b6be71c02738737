/** What users read when their credits don't reach, wherever they are told. */
export const missingCreditTexts = {
  /** In place of whatever the cloud has said to an order. */
  refused: '积分余额不足，请先充值或降低生成数量与质量。',
  /** Beside what would cost more than there is. */
  hint: '余额不足，请先充值',
  prompt: '积分不足，无法生成提示词',
  describe: (needed: string, left: string): string =>
    `积分余额不足：需要 ${needed}，当前可用余额 ${left}。请先充值或降低生成数量/质量。`,
};
