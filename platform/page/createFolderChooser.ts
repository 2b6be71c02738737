import type { FolderChooserContent, FolderStep } from '../dialogContent.ts';
import { createElement, createIcon } from './createElement.ts';

const newFolderName = '新建文件夹';

/** The folders of one folder; each step is told, and shown again with what it led to. */
export function createFolderChooser(
  { title, folder, names, problem, wanted }: FolderChooserContent,
  answer: (step: FolderStep | null) => void,
): HTMLElement {
  const path = createElement('input', {
    value: wanted ?? folder,
    ariaLabel: '文件夹路径',
    placeholder: '此电脑',
    spellcheck: false,
  });
  /** Windows copies paths with quotes around them. */
  const readPath = (): string => path.value.trim().replace(/^"(.*)"$/, '$1');
  path.addEventListener('keydown', ({ key }) => key === 'Enter' && answer({ open: readPath() }));

  const rows = names.map((name) =>
    createElement(
      'button',
      // Who opens a folder by a double click doesn't mean the one that then lies there.
      { className: 'row', onclick: ({ detail }) => detail < 2 && answer({ open: name }) },
      createIcon('folder'),
      name,
    ),
  );
  const list = createElement('div', { className: 'list' }, ...rows);
  if (!names.length) list.append(createElement('p', {}, '这里没有其他文件夹。'));
  (wanted === undefined && rows[0] ? rows[0] : path).autofocus = true;
  list.addEventListener('keydown', (event) => {
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (event.key === 'Backspace') answer({ open: '..' });
    if (!step) return;
    event.preventDefault();
    const focused = rows.findIndex((row) => row.matches(':focus'));
    rows.at((focused + step) % rows.length)?.focus();
  });

  const askForName = () => {
    const name = createElement('input', { value: newFolderName, ariaLabel: '新文件夹的名称', spellcheck: false });
    const row = createElement('div', { className: 'row' }, createIcon('folder'), name);
    name.addEventListener('keydown', (event) => {
      event.stopPropagation();
      if (event.key === 'Enter' && name.value.trim()) answer({ create: name.value.trim() });
      if (event.key !== 'Escape') return;
      event.preventDefault();
      row.remove();
    });
    list.prepend(row);
    name.select();
    path.value = folder; // there it will be
  };

  /** What was typed last counts, also without Enter; the name that a new folder is offered was not. */
  const choose = () => {
    const name = list.querySelector('input')?.value.trim();
    const isNamed = name && name !== newFolderName && path.value === folder;
    answer(isNamed ? { create: name } : { open: readPath(), isChosen: true });
  };

  return createElement(
    'section',
    { className: 'folder-chooser' },
    createElement('h1', { id: 'title' }, title),
    createElement(
      'div',
      { className: 'path' },
      createElement(
        'button',
        { title: '上一级', ariaLabel: '上一级', onclick: () => answer({ open: '..' }) },
        createIcon('up'),
      ),
      path,
    ),
    problem ? createElement('p', { className: 'problem', role: 'alert' }, problem) : null,
    list,
    createElement(
      'footer',
      {},
      createElement('button', { className: 'plain', disabled: !folder, onclick: askForName }, newFolderName),
      createElement('button', { onclick: () => answer(null) }, '取消'),
      createElement('button', { className: 'primary', disabled: !folder, onclick: choose }, '选择此文件夹'),
    ),
  );
}
