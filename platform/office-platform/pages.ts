/*
 * Builds whole HTML documents as strings for pages without scripts, where each choice is a link or
 * a form post. A page function puts its own body together and hands it to `page`, which adds the
 * head, the style sheet and the header. The language arrives as a `Say` function that is given
 * both wordings at each place and returns one of them. Titles, field values and parameters are
 * plain text until they enter the markup, and are escaped at that point. Nothing here reads the
 * store, so the caller chooses what a person gets to see.
 */
import { escapeHtml } from "@corvane/client-sdk/text/html.ts";
import type { OfficeRequest } from "./state.ts";
import { employeeName, employees, nodeName, workflowOf } from "./workflows.ts";

/** The site's pages. They speak Chinese to whoever reads it, and English to all others. */

export type Say = (chinese: string, english: string) => string;

/**
 * Only the start of the list counts: "zh-CN,en;q=0.8" gives Chinese, while "en,zh;q=0.9" and a
 * missing header give English.
 */
export const speaker = (languages: string | undefined): Say =>
  languages?.toLowerCase().startsWith("zh") ? (chinese) => chinese : (_chinese, english) => english;

/**
 * `light-dark()` works only because `color-scheme` on the root names both schemes. The sheet goes
 * inline into each page, which `PAGE_POLICY` must permit.
 */
const STYLE = `
:root { color-scheme: light dark; --line: light-dark(#e3e6ea, #34383e); --soft: light-dark(#646b75, #9aa3ae); --accent: light-dark(#1a63c9, #7db2ff) }
body { margin: 0; font: 15px/1.6 system-ui, sans-serif; background: light-dark(#f5f6f8, #17191c); color: light-dark(#1c2026, #e9ecf0) }
header { display: flex; justify-content: space-between; padding: 14px 24px; border-bottom: 1px solid var(--line); font-weight: 600 }
header span { color: var(--soft); font-weight: 400 }
main { max-width: 720px; margin: 32px auto; padding: 0 24px }
main.narrow { max-width: 380px; margin-top: 12vh }
h1 { font-size: 20px; line-height: 1.4; margin: 0 0 8px }
p { color: var(--soft); margin: 0 0 20px; overflow-wrap: anywhere }
section, ul { background: light-dark(#fff, #202328); border: 1px solid var(--line); border-radius: 8px; margin: 0 0 20px; padding: 0; list-style: none; overflow: hidden }
li, dl > div { display: flex; gap: 16px; justify-content: space-between; padding: 12px 16px; border-top: 1px solid var(--line) }
li:first-child, dl > div:first-child { border-top: 0 }
dl { margin: 0 } dt { color: var(--soft); flex: none; width: 140px } dd { margin: 0; flex: 1; white-space: pre-wrap; overflow-wrap: anywhere }
li a { color: var(--accent); text-decoration: none; overflow-wrap: anywhere } li span { color: var(--soft); flex: none }
button { font: inherit; cursor: pointer; border-radius: 6px; border: 1px solid var(--line); padding: 8px 16px; background: none; color: inherit }
button.row { align-items: baseline; width: 100%; border: 0; border-radius: 0; display: flex; justify-content: space-between; padding: 12px 16px }
button.row small { color: var(--soft) } button.row:hover { background: light-dark(#f0f4fa, #2a2e35) }
button.main { background: var(--accent); border-color: transparent; color: light-dark(#fff, #10151c) }
form.actions { display: flex; gap: 12px }`;

/**
 * `default-src 'none'` shuts out scripts and whatever else isn't listed. The inline style sheet
 * and the receipt pictures need the two exceptions, and `frame-ancestors` keeps other pages from
 * framing the consent buttons. Forms don't fall under `default-src`, so they can still post and be
 * redirected to a program's callback.
 */
export const PAGE_POLICY =
  "default-src 'none'; style-src 'unsafe-inline'; img-src 'self'; base-uri 'none'; frame-ancestors 'none'";

/**
 * `title` is plain text and is escaped here, but `body` goes in as ready markup, so callers must
 * escape the values in it first. Without `user` the header shows no name, as on the login page.
 */
function page(say: Say, title: string, body: string, user?: string): string {
  const head = user === undefined ? "" : `<span>${escapeHtml(employeeName(user))}</span>`;
  return `<!doctype html><html lang="${say("zh-CN", "en")}"><meta charset="utf-8"><meta name="viewport" content="width=device-width">
<title>${escapeHtml(title)}</title><style>${STYLE}</style><header>Kelt ${say("办公平台", "Office")}${head}</header>${body}`;
}

/**
 * Sends values through the browser and back with the form, so the server needn't remember them
 * between showing a page and getting its answer.
 */
const hiddenFields = (values: Readonly<Record<string, string>>) =>
  Object.entries(values)
    .map(([name, value]) => `<input type="hidden" name="${escapeHtml(name)}" value="${escapeHtml(value)}">`)
    .join("");

/**
 * `next` is the path and query the person first asked for. Each row is a submit button, so one
 * click posts that row's `employee` together with `next`.
 */
export function loginPage(say: Say, next: string): string {
  const rows = employees.map(
    ({ id, name, position }) =>
      `<button class="row" name="employee" value="${id}">${name} <small>${position}</small></button>`,
  );
  const title = say("登录", "Sign in");
  return page(
    say,
    title,
    `<main class="narrow"><h1>${title}</h1>
<p>${say("这是在本机运行的示例平台，选择一位示例员工即可登录。", "This example site runs on your computer. Choose one of its people to sign in as.")}</p>
<form method="post" action="/login">${hiddenFields({ next })}<section>${rows.join("")}</section></form></main>`,
  );
}

/**
 * The parameters go along as hidden fields because the answer is read from the form's body and not
 * from the address. Both buttons are named `answer`, and the browser sends only the one that was
 * clicked.
 */
export function consentPage(
  say: Say,
  user: string,
  client: string,
  parameters: Readonly<Record<string, string>>,
): string {
  const title = say("授权访问", "Allow access");
  return page(
    say,
    title,
    `<main class="narrow"><h1>${title}</h1>
<p>${say(
      `允许 ${escapeHtml(client)} 以你的身份读取待办、处理流程吗？`,
      `May ${escapeHtml(client)} read your to-dos and act on them for you?`,
    )}</p>
<form class="actions" method="post" action="/oauth/authorize">${hiddenFields(parameters)}
<button class="main" name="answer" value="allow">${say("允许", "Allow")}</button>
<button name="answer" value="deny">${say("拒绝", "Deny")}</button></form></main>`,
    user,
  );
}

/**
 * The id is percent-encoded because it becomes part of a path, while title and step are escaped as
 * text. An empty list gives a sentence in place of an empty box.
 */
export function homePage(say: Say, user: string, requests: readonly OfficeRequest[]): string {
  const rows = requests.map(
    (request) =>
      `<li><a href="/workflow/request/${encodeURIComponent(request.id)}">${escapeHtml(request.title)}</a><span>${escapeHtml(nodeName(request))}</span></li>`,
  );
  const title = say("我的待办", "My to-dos");
  const empty = `<p>${say("没有待办。", "Nothing to do.")}</p>`;
  return page(
    say,
    title,
    `<main><h1>${title}</h1><p>${say("已登录。可以回到 Corvane 继续。", "You are signed in and can go on in Corvane.")}</p>
${rows.length > 0 ? `<ul>${rows.join("")}</ul>` : empty}</main>`,
    user,
  );
}

/**
 * Rows follow the order of the workflow's fields and not that of the stored values, so a field
 * without a value still has its row, with empty text.
 */
export function requestPage(say: Say, user: string, request: OfficeRequest): string {
  const { fields, name } = workflowOf(request.workflowId);
  const rows = fields.map(({ key, label }) => {
    // The preview address answers with a redirect to the picture itself. Both lie on this site, as
    // `img-src 'self'` demands.
    const pictures = (request.pictures[key] ?? []).map(
      ({ fileId, name: alt }) =>
        `<img src="/api/file/preview?fileId=${encodeURIComponent(fileId)}" alt="${escapeHtml(alt)}" width="220">`,
    );
    return `<div><dt>${escapeHtml(label)}</dt><dd>${escapeHtml(request.values[key] ?? "")}${pictures.join(" ")}</dd></div>`;
  });
  return page(
    say,
    request.title,
    `<main><h1>${escapeHtml(request.title)}</h1><p>${escapeHtml(`${name} · ${nodeName(request)} · ${employeeName(request.creatorId)}`)}</p>
<section><dl>${rows.join("")}</dl></section></main>`,
    user,
  );
}
