/*
 * Covers the tutorial from its data to its window: links between chapters, search, the version
 * badge, and then the rendered centre with its keyboard and focus. The first tests call plain
 * functions, and the later ones drive TutorialCenter in a browser. Those mainly check what
 * survives a change, such as an open question, a hidden chapter or the element that had the focus
 * before.
 */
import { expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import { userEvent } from 'vitest/browser';
import { formatTutorialVersionBadge } from '../../../renderer/settings/tutorial/formatTutorialVersionBadge.ts';
import { resolveTutorialDestination } from '../../../renderer/settings/tutorial/resolveTutorialDestination.ts';
import { TutorialCenter } from '../../../renderer/settings/tutorial/TutorialCenter.tsx';
import {
  getTutorialTopic,
  searchTutorialTopics,
  tutorialTopics,
} from '../../../renderer/settings/tutorial/tutorialTopics.ts';

const nothing = (): void => undefined;

test('chapters lead only to chapters that exist', () => {
  for (const { id, relatedTopicIds } of tutorialTopics) {
    expect(relatedTopicIds).not.toContain(id);
    // An unknown id falls back to 'quick-start' instead of failing, so comparing the ids is what
    // exposes a link to a missing chapter.
    for (const related of relatedTopicIds) expect(getTutorialTopic(related).id).toBe(related);
  }
  expect(getTutorialTopic('unknown').id).toBe('quick-start');
  expect(resolveTutorialDestination('library')).toEqual({ page: 'gallery', galleryViewMode: 'works' });
  expect(resolveTutorialDestination('settings')).toEqual({ page: 'settings' });
});

// Upper and lower case and the order of the results do not matter here: ids are compared sorted,
// and a query of blanks finds every chapter.
test.for([
  ['sha256', ['install-security']],
  ['  ', tutorialTopics.map(({ id }) => id).toSorted()],
  ['没有这个词', []],
] as const)('a search for "%s" finds the chapters that hold it', ([query, ids]) => {
  const found = searchTutorialTopics(query).flatMap(({ topics }) => topics.map(({ id }) => id));
  expect(found.toSorted()).toEqual(ids);
});

// Blanks around the version and a missing "v" are tolerated. "1.2" lacks its third number, so it
// gets the general text, just like no version at all.
test.for([
  ['v0.7.7', '适用于 v0.7.7'],
  [' 1.2.3-beta.1 ', '适用于 v1.2.3-beta.1'],
  ['1.2', '适用于当前工作台'],
  [undefined, '适用于当前工作台'],
] as const)('the manual of version %s says what it is for', ([version, badge]) => {
  expect(formatTutorialVersionBadge(version)).toBe(badge);
});

test('the arrow keys go through all chapters, also those that the search hides', async () => {
  const screen = await render(<TutorialCenter onClose={nothing} onNavigate={nothing} />);
  await screen.getByRole('button', { name: '快速开始' }).click();
  // From the first chapter the arrow up wraps round to the last.
  await userEvent.keyboard('{ArrowUp}');
  await expect.element(screen.getByRole('region', { name: '常见问题与安全反馈' })).toBeVisible();
  await expect.element(screen.getByRole('button', { name: '常见问题' })).toHaveFocus();
  await screen.getByLabelText('搜索教程章节').fill('SHA256');
  await screen.getByRole('button', { name: '安装与安全' }).click();
  // The search has hidden the button of the first chapter, yet Home still opens that chapter. With
  // no button there to receive it, the focus stays where it was.
  await userEvent.keyboard('{Home}');
  await expect.element(screen.getByRole('region', { name: getTutorialTopic('quick-start').title })).toBeVisible();
  await expect.element(screen.getByRole('button', { name: '安装与安全' })).toHaveFocus();
});

test('a question stays open while a search hides it and while another chapter is read', async () => {
  const screen = await render(<TutorialCenter initialTopicId="faq" onClose={nothing} onNavigate={nothing} />);
  // Locators look their element up anew at each use, so these two stay valid while the question
  // vanishes and returns.
  const question = screen.getByText('清理缓存会删除我的作品吗？');
  const answer = screen.getByText('清理只移除可以重新生成的临时文件');
  await expect.element(answer).not.toBeVisible();
  await question.click();
  await expect.element(answer).toBeVisible();
  const search = screen.getByLabelText('搜索常见问题');
  await search.fill('SHA256');
  // One question of 25 matches, and it is not the opened one, which therefore leaves the document.
  await expect.element(screen.getByText('1 / 25')).toBeVisible();
  await expect.element(question).not.toBeInTheDocument();
  await search.fill('');
  await screen.getByRole('button', { name: '快速开始' }).click();
  await screen.getByRole('button', { name: '常见问题', exact: true }).click();
  // Neither the search nor the visit to another chapter may have closed it, so it is not clicked
  // again.
  await expect.element(answer).toBeVisible();
});

test('the focus goes back to where it was, unless the manual leads to another page', async () => {
  const onNavigate = vi.fn<(destination: string) => void>();
  // Defined once, outside any render, so the rerenders below update one mounted page and only the
  // manual comes and goes.
  const Page = ({ isOpen }: { isOpen: boolean }) => (
    <>
      <button type="button">使用教程</button>
      {isOpen && <TutorialCenter onClose={nothing} onNavigate={onNavigate} />}
    </>
  );
  const screen = await render(<Page isOpen={false} />);
  const opener = screen.getByText('使用教程', { exact: true });
  // The click gives the opener the focus before the manual mounts, which is the place it has to
  // return to.
  await opener.click();
  await screen.rerender(<Page isOpen />);
  await screen.rerender(<Page isOpen={false} />);
  await expect.element(opener).toHaveFocus();

  await screen.rerender(<Page isOpen />);
  await screen.getByRole('button', { name: '前往图片生成' }).click();
  expect(onNavigate).toHaveBeenCalledWith('image');
  // The manual is removed just as before. Only the navigation makes the difference: the focus now
  // belongs to the new page.
  await screen.rerender(<Page isOpen={false} />);
  await expect.element(opener).not.toHaveFocus();
});
