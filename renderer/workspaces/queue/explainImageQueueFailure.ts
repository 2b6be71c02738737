export interface QueueFailureExplanation {
  title: string;
  explanation: string;
  nextStep: string;
  billingNotice: string;
}

interface FailureKind {
  pattern: RegExp;
  /** Only where the order itself was refused. */
  isRefusal?: true;
  title: string;
  /** Without one the failure's own words say it. */
  explanation?: string;
  nextStep: string;
}

const kinds: FailureKind[] = [
  {
    pattern: /响应超时|请求超时|timeout|timed out/i,
    title: '模型响应超时',
    explanation: '模型供应商没有在等待时限内返回完成结果；队列已经自动继续下一项。',
    nextStep: '可以先原参数重试；如果连续超时，建议降低质量或张数，或者切换模型后再试。',
  },
  {
    pattern: /没有返回有效图片|未返回有效图片|no valid image|empty image/i,
    title: '模型没有返回可用图片',
    explanation: '请求已经执行，但供应商响应中没有可保存的图片；这不是排队项目丢失。',
    nextStep: '建议先调整提示词或源图再试；如果仍然失败，可以切换模型。',
  },
  {
    pattern: /内容审核|安全策略|敏感|违规|policy|moderation/i,
    title: '内容没有通过模型审核',
    explanation: '模型供应商拒绝了当前图片或提示词，因此没有生成结果。',
    nextStep: '请打开完整参数，修改可能触发审核的图片或提示词后重新排队。',
  },
  {
    pattern: /余额不足|积分不足|insufficient/i,
    title: '可用积分不足',
    explanation: '提交该项目时的可用积分不足，任务没有正常开始。',
    nextStep: '请先核对个人中心余额，充值或降低生成张数后重新排队。',
  },
  {
    pattern: /^价格已从/,
    title: '价格已上涨',
    nextStep: '可以按新价格原参数重试；也可以打开工作台，换用其他模型或质量。',
  },
  {
    pattern: /^\p{Script=Han}/u, // what begins otherwise is no sentence for the user
    isRefusal: true,
    title: '本项生成失败',
    nextStep: '请按上面的原因打开工作台调整；没有需要调整的内容时，可以原参数重试。',
  },
  {
    pattern: /^/,
    title: '本项生成失败',
    explanation: '这一项没有生成可用结果，但队列已经继续处理后续项目。',
    nextStep: '可以先原参数重试；若再次失败，请打开完整参数调整模型、图片或提示词。',
  },
];

/** Says in the user's terms what went wrong with a queue entry, what to do now, and what it costs. */
export function explainImageQueueFailure(errorText: string, isRefusal = false): QueueFailureExplanation {
  const text = errorText.trim();
  const {
    title,
    explanation = text.replace(/[^。！？]$/, '$&。'),
    nextStep,
  } = kinds.find((kind) => kind.pattern.test(text) && (isRefusal || !kind.isRefusal))!;
  const billingNotice = /不会扣费|未扣费|已退款|已释放/.test(text)
    ? '服务端已明确：本次未成功结果不会扣费。'
    : '费用请以个人中心的积分明细和任务最终状态为准。';
  return { title, explanation, nextStep, billingNotice };
}
