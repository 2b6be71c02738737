import type { MessageBoxOptions } from '../../platform/index.ts';
import { getErrorMessage } from '../../shared/node/getErrorMessage.ts';
import { hasErrorCode } from '../../shared/node/hasErrorCode.ts';
import { isFileBusy } from '../../shared/node/isFileBusy.ts';

const variable = 'TOVIRA_UPDATE_FAILURE';

function describeFailure(error: unknown): string {
  if (hasErrorCode(error, 'ENOSPC')) return '磁盘空间不足。';
  const { path } = error as NodeJS.ErrnoException;
  return isFileBusy(error) ? `文件正被其他程序占用，或没有替换它的权限：${path}` : getErrorMessage(error);
}

/** What tells the version that goes on why the new one has not taken its place. */
export const handOverFailure = (error: unknown): NodeJS.ProcessEnv => ({ [variable]: describeFailure(error) });

/** Once: later restarts have nothing to do with it. */
export async function explainFailedUpdate(
  showMessageBox: (message: MessageBoxOptions) => Promise<unknown>,
): Promise<void> {
  const reason = process.env[variable];
  if (!reason) return;
  delete process.env[variable];
  await showMessageBox({
    kind: 'warning',
    title: '更新未能安装',
    message: 'Tovira仍是原来的版本',
    detail: `${reason}\n作品和设置没有变化。请关闭可能占用文件的程序，然后在“更新与帮助”中重试。`,
    buttons: ['我知道了'],
  });
}
