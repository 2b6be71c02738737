/*
 * Builds the login form and the tables as complete HTML strings, with the style inline. Cell
 * values and the login message go through escape, while createPage inserts its content unchanged,
 * so callers must hand it finished markup. The navigation comes from adminViews, in the order of
 * its entries.
 */
import { type AdminView, adminViews } from './adminViews.ts';

type Value = string | number | null;

const style = `
  :root { color-scheme: light dark; font: 14px/1.6 system-ui, sans-serif; }
  body { max-width: 1100px; margin: 0 auto; padding: 32px 24px; }
  nav { display: flex; gap: 20px; margin: 16px 0 24px; }
  a { color: inherit; } a[aria-current] { font-weight: 600; text-decoration: none; }
  table { width: 100%; border-collapse: collapse; }
  th, td { padding: 8px 12px 8px 0; border-bottom: 1px solid #8884; text-align: left; vertical-align: top; }
  th { font-weight: 600; white-space: nowrap; }
  form { display: flex; gap: 8px; margin-top: 16px; } input, button { font: inherit; padding: 6px 10px; }`;

/**
 * Turns each special character into a numeric reference, so "<" becomes "&#60;". Null gives an
 * empty cell, but 0 is still shown as 0.
 */
const escape = (value: Value): string =>
  String(value ?? '').replace(/[&<>"']/g, (character) => `&#${character.charCodeAt(0)};`);

const createPage = (content: string): string =>
  `<!doctype html><html lang="zh-CN"><meta charset="utf-8"><title>Tovira 后台</title><style>${style}</style>
  <h1>Tovira 后台</h1>${content}</html>`;

export const createLoginPage = (message = ''): string =>
  createPage(`<p role="alert">${escape(message)}</p><form method="post" action="/admin">
    <input type="password" name="password" aria-label="管理密码" placeholder="管理密码" required autofocus>
    <button>登录</button></form>`);

const createRow = (tag: 'th' | 'td', values: Value[]): string =>
  `<tr>${values.map((value) => `<${tag}>${escape(value)}</${tag}>`).join('')}</tr>`;

export function createTablePage(view: AdminView, rows: Record<string, Value>[]): string {
  const links = Object.entries(adminViews).map(
    ([name, { title }]) => `<a href="/admin?view=${name}"${name === view ? ' aria-current="page"' : ''}>${title}</a>`,
  );
  // The headings are the keys of the first row, since all rows of one query have the same columns.
  // Without rows there are no headings to take, so a message replaces the table.
  const [first] = rows;
  const table = first
    ? `<table>${createRow('th', Object.keys(first))}${rows.map((row) => createRow('td', Object.values(row))).join('')}</table>`
    : '<p>暂无记录。</p>';
  return createPage(`<nav>${links.join('')}</nav>${table}`);
}
