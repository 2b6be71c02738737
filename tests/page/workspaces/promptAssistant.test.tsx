/*
 * Plays the prompt dialog through from pressing a button to the paid answer, with the cloud
 * replaced by promises that the test settles by hand. Opening the dialog returns the recorded
 * requests and their open answers, where the same index belongs to the same request. With these
 * the tests hold a request open, answer it or let it fail, and then read what the dialog shows and
 * what the history in localStorage keeps. The recurring concern is points: what was spent, what
 * was not, and what is still uncertain. The last test needs no dialog and only pins the length of
 * the fixed texts.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import {
  imagePromptRuleText,
  videoPromptRuleText,
} from '../../../renderer/workspaces/prompt-assistant/promptRuleTexts.ts';
import { imagePromptTargets, videoPromptTargets } from '../../../renderer/workspaces/prompt-assistant/promptTargets.ts';
import { PromptGeneratorDialog } from '../../../renderer/workspaces/prompt-assistant/PromptGeneratorDialog.tsx';
import { loadPromptHistory } from '../../../renderer/workspaces/prompt-assistant/promptHistory.ts';
import type { PromptModel } from '../../../renderer/page/promptModels.ts';
import type { PromptGenerationRequest, PromptGenerationResult } from '../../../shared/records/prompt.ts';

/**
 * The prices 8 and 4 differ on purpose from the 3 points that the answers below report, so a
 * message with 3 in it must have taken the number from the answer.
 */
const model: PromptModel = {
  providerId: 'aliyun',
  modelId: 'qwen-plus',
  displayName: '千问',
  costPoints: 8,
  textOnlyCostPoints: 4,
  supportsImages: true,
};

// The history outlives a dialog because it is kept in localStorage. Without this, records from one
// test would appear in the next, for example where an account is expected to have none.
beforeEach(() => localStorage.removeItem('lensmora.prompt-history.v1'));
// One test makes the storage throw by replacing a method on its prototype, which would otherwise
// stay broken for the tests after it.
afterEach(() => vi.restoreAllMocks());

/** The dialog, opened from a field; each request waits until the test answers it. */
async function openAssistant({
  userId = 'ann',
  title = '图片生成提示词',
  points = 100,
}: { userId?: string; title?: string; points?: number | null } = {}) {
  const requests: PromptGenerationRequest[] = [];
  const answers: PromiseWithResolvers<PromptGenerationResult>[] = [];
  const onUse = vi.fn<(prompt: string) => void>();
  const screen = await render(
    <PromptGeneratorDialog
      mediaType="image"
      targetTitle={title}
      currentPrompt=""
      walletBalancePoints={points}
      userId={userId}
      models={[model]}
      selectedModel={model}
      onModelChange={() => undefined}
      onClose={() => undefined}
      onGenerate={(request) => {
        // Request and answer are pushed together, so answers[1] settles requests[1]. The dialog
        // gets the promise of the newest entry, and it stays pending until a test resolves or
        // rejects it.
        requests.push(request);
        answers.push(Promise.withResolvers());
        return answers.at(-1)!.promise;
      }}
      onUse={onUse}
    />,
  );
  // The exact match matters for plain names: 生成 is also part of 重新生成 and of the confirming button.
  // That last one is found by a pattern anchored at its start, as more text may follow.
  const press = (name: string | RegExp) => screen.getByRole('button', { name, exact: true }).click();
  // Settles the newest request, so it must not be called before a request was sent; there would be
  // no entry to resolve.
  const answer = (prompt: string) =>
    answers
      .at(-1)!
      .resolve({ success: true, prompt, costPoints: 3, remainingPoints: 97, createdAt: '2026-01-02T03:04:05.000Z' });
  // A first generation takes two presses, the second being the confirmation. The promise ends only
  // when the result heading is visible, so a caller can go on with the buttons that come with a
  // result.
  const generate = async (prompt: string): Promise<void> => {
    await press('生成');
    await press(/^确认生成/);
    answer(prompt);
    await expect.element(screen.getByText('生成结果')).toBeVisible();
  };
  return { screen, requests, answers, onUse, press, answer, generate };
}

test('asks for what was chosen, in the order in which it was chosen', async () => {
  const { screen, requests, press, generate } = await openAssistant({ title: '场景图提示词' });
  // The spaces around the name are there to be trimmed; the request below has to carry 保温杯 alone.
  await screen.getByRole('textbox', { name: /商品名称/ }).fill(' 保温杯 ');
  // These two are pressed in the order in which they must appear in the request: 高清细节 first, then
  // 纯白背景.
  await press('高清细节');
  await press('纯白背景');
  await generate('窗边的保温杯');
  const scene = imagePromptTargets.find(({ id }) => id === 'scene')!;
  // The title 场景图提示词 has selected the scene target, so its instruction comes first, then the
  // chosen preferences, then the general rules, joined by full-width semicolons.
  expect(requests[0]).toMatchObject({
    mediaType: 'image',
    productName: '保温杯',
    extraRequirements: `生成目标：场景图。${scene.instruction}；补充偏好：高清细节、纯白背景；${imagePromptRuleText}`,
  });
  // Again is another request, which is paid by itself.
  await press('重新生成');
  expect(requests[1]?.idempotencyKey).not.toBe(requests[0]?.idempotencyKey);
});

test('keeps the answers of each account to itself', async () => {
  const ann = await openAssistant({ userId: 'ann' });
  await ann.generate('给安的提示词');
  // Ann's dialog has to go before Ben's is opened, or the locators would find the controls of
  // both. What she generated stays in the storage.
  await ann.screen.unmount();
  const ben = await openAssistant({ userId: 'ben' });
  await expect.element(ben.screen.getByText('暂无生成记录')).toBeVisible();
  await ben.generate('给本的提示词');
  // Read only after Ben has stored something of his own, since it is his save that could overwrite
  // or mix up Ann's list.
  expect(loadPromptHistory('ann').map(({ prompt }) => prompt)).toEqual(['给安的提示词']);
});

test('a paid answer that cannot be stored stays on screen and says so', async () => {
  const { screen, press, answer } = await openAssistant();
  // The spy sits on the prototype because localStorage inherits setItem from there. It is set
  // after the dialog has opened, so from here on saving fails as it does when the quota is used
  // up, while reading still works.
  vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
    throw new DOMException('full', 'QuotaExceededError');
  });
  await press('生成');
  await press(/^确认生成/);
  answer('唯一的一份');
  await expect.element(screen.getByText('唯一的一份')).toBeVisible();
  await expect
    .element(screen.getByRole('status'))
    .toHaveTextContent('提示词已生成并消耗 3 积分，但本地历史保存失败，请立即复制结果。');
});

// Both cases reject with a plain Error and differ only in its text, so the text alone decides
// between "nothing was charged" and "the outcome is open". Whoever rewords such a message changes
// what the user is told about the cost.
test.for([
  ['模型没有返回内容', '生成失败，未扣除积分：模型没有返回内容'],
  [
    '提示词请求结果暂时无法确认；原请求标识已安全保留',
    '生成结果待确认：提示词请求结果暂时无法确认；原请求标识已安全保留',
  ],
])('says what a failure has cost: %s', async ([failure, shown]) => {
  const { screen, press, answers } = await openAssistant();
  await press('生成');
  await press(/^确认生成/);
  answers[0]!.reject(new Error(failure));
  await expect.element(screen.getByRole('status')).toHaveTextContent(shown!);
  // The status has to be within the visible part of the page as well, not merely present somewhere
  // further down.
  await expect.element(screen.getByRole('status')).toBeInViewport();
});

test('a double press pays for one request, and an open outcome is told beside the former answer', async () => {
  const { screen, requests, answers, generate } = await openAssistant();
  await generate('第一份');
  // The element itself is clicked twice in one synchronous stretch. A locator's click is awaited,
  // and the page could render a disabled button in between; here the second click arrives before
  // that, so the guard must already hold.
  const again = screen.getByRole('button', { name: '重新生成' }).element() as HTMLButtonElement;
  again.click();
  again.click();
  // One request from the first generation and one from the two clicks. Generating again sends at
  // once, without the confirming step.
  expect(requests).toHaveLength(2);
  answers[1]!.reject(new Error('无法连接云端服务，请检查网络'));
  await expect.element(screen.getByRole('status')).toHaveTextContent('生成结果待确认：无法连接云端服务，请检查网络');
  // The earlier answer was paid for, so a failed repetition may add its status but must not take
  // that answer away.
  await expect.element(screen.getByText('第一份')).toBeVisible();
});

test('an unknown balance is not taken for 0 when the answer names none', async () => {
  const { screen, answers, press } = await openAssistant({ points: null });
  await press('生成');
  await press(/^确认生成/);
  // The cast lets through an answer without remainingPoints. Together with the null balance, the
  // dialog then has no number from either side.
  const answer = { success: true, prompt: '窗边的保温杯', costPoints: 3 } as unknown as PromptGenerationResult;
  answers[0]!.resolve(answer);
  // The unknown balance stays "being read". Were it counted as 0, the button below would be
  // disabled for lack of points.
  await expect.element(screen.getByText('剩余积分：读取中…')).toBeVisible();
  await expect.element(screen.getByRole('button', { name: '重新生成' })).toBeEnabled();
});

test('without enough credits nothing can be sent', async () => {
  // 3 points are less than either price of the model, 8 or the 4 for text only, so the result does
  // not depend on which one applies.
  const { screen } = await openAssistant({ points: 3 });
  await expect.element(screen.getByRole('button', { name: '生成', exact: true })).toBeDisabled();
  await expect.element(screen.getByText('积分不足，无法生成提示词')).toBeVisible();
});

// These numbers pin the texts as they are: an edit that changes the length of a rule text fails
// here until the number is adapted. An instruction may vary between 39 and 92 characters.
test('the texts that go with every request have the agreed length', () => {
  expect([imagePromptRuleText.length, videoPromptRuleText.length]).toEqual([397, 281]);
  for (const { instruction } of [...imagePromptTargets, ...videoPromptTargets]) {
    expect(instruction.length).toBeGreaterThanOrEqual(39);
    expect(instruction.length).toBeLessThanOrEqual(92);
  }
});
