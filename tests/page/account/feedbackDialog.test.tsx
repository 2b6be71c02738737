/*
 * Drives the feedback dialog through a blank message, a failed send and a second send. The mocked
 * submit function rejects once and then resolves, so both clicks run through one rendered dialog,
 * and the list of calls at the end shows what each attempt carried.
 */
import { expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import { userEvent } from 'vitest/browser';
import { FeedbackDialog } from '../../../renderer/account/FeedbackDialog.tsx';
import type { FeedbackSubmission } from '../../../shared/records/account.ts';

test('feedback that could not be sent stays as it was written and can be sent again', async () => {
  const onSubmit = vi
    .fn<(feedback: FeedbackSubmission) => Promise<void>>()
    .mockRejectedValueOnce(new Error('网络连接失败，请检查网络。'))
    .mockResolvedValue();
  const screen = await render(<FeedbackDialog onClose={() => undefined} onSubmit={onSubmit} />);
  const message = screen.getByLabelText('反馈内容');
  const contact = screen.getByLabelText('联系方式（选填）');
  const send = screen.getByRole('button', { name: '发送反馈' });
  await expect.element(message).toHaveFocus();
  await message.fill('   ');
  await expect.element(send).toBeDisabled();
  await contact.click();
  // The send button is disabled for a blank message, so Enter in the contact field is what reaches
  // the check behind the alert.
  await userEvent.keyboard('{Enter}');
  await expect.element(screen.getByRole('alert')).toHaveTextContent('请填写反馈内容。');

  await message.fill(' 导出太慢 ');
  await contact.fill(' ');
  await send.click();
  await expect.element(screen.getByRole('alert')).toHaveTextContent('网络连接失败，请检查网络。');
  // The field keeps its spaces; the submitted copy is trimmed, and a contact of one space is left
  // out of it.
  await expect.element(message).toHaveValue(' 导出太慢 ');
  await contact.fill('anna@tovira.example');
  await send.click();
  expect(onSubmit.mock.calls).toEqual([
    [{ message: '导出太慢' }],
    [{ message: '导出太慢', contact: 'anna@tovira.example' }],
  ]);
});
