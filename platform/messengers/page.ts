/*
 * Builds the phone's HTML as one string and holds its browser script as another. `phonePage` fixes
 * the language, the list of people and the script's texts, and leaves chats and messages empty.
 * The script then asks `/app/state` for them, pausing 700 ms between rounds, and redraws when the
 * answer differs from `shown`. Choosing another bot or person clears `shown`, because the state is
 * unchanged then and nothing would be redrawn otherwise. Scans, messages and removals are posted
 * under `/app/`. The policy allows inline styles but no inline script, so the script is loaded by
 * its own path.
 */
import { people, type Messenger } from "./state.ts";

/** The phone: one page that scans codes, writes to the bots and shows what they answer. */

export const PAGE_POLICY =
  "default-src 'none'; style-src 'unsafe-inline'; script-src 'self'; connect-src 'self'; img-src 'self'; base-uri 'none'; form-action 'none'; frame-ancestors 'none'";

/**
 * The order is Chinese, then English, and `phonePage` unpacks the pairs by position. The keys are
 * the `messenger` values that the state carries for bots and scans, by which the script looks up
 * the name to show. Since the record is typed over `Messenger`, a new messenger doesn't compile
 * until it has its names here.
 */
const NAMES: Readonly<Record<Messenger, readonly [string, string]>> = {
  wecom: ["企业微信", "WeCom"],
  weixin: ["微信", "WeChat"],
  feishu: ["飞书", "Feishu"],
};

/**
 * `[hidden]` needs its `!important`: `form` is set to flex, which would otherwise beat the
 * browser's own rule and show the composer with no bot selected. `min-height: 0` on `main` lets
 * the message list scroll inside the window instead of stretching it. A person's messages sit on
 * the right, and the class `bot`, which the script sets, moves the others to the left. `pre-wrap`
 * keeps the line breaks of a message, which is set as plain text.
 */
const STYLE = `
:root { color-scheme: light dark; --line: light-dark(#e3e6ea, #34383e); --soft: light-dark(#646b75, #9aa3ae); --accent: light-dark(#14804a, #52c98a); --panel: light-dark(#fff, #202328) }
* { box-sizing: border-box } [hidden] { display: none !important }
body { margin: 0; height: 100vh; display: grid; grid-template: auto 1fr / 260px 1fr; font: 15px/1.55 system-ui, sans-serif; background: light-dark(#f5f6f8, #17191c); color: light-dark(#1c2026, #e9ecf0) }
header { grid-column: 1 / -1; display: flex; gap: 12px; align-items: center; padding: 12px 20px; border-bottom: 1px solid var(--line) } header strong { flex: 1 }
button, select, input, textarea { font: inherit; color: inherit; border: 1px solid var(--line); border-radius: 8px; background: var(--panel); padding: 7px 12px } button { cursor: pointer }
button.main { background: var(--accent); border-color: transparent; color: light-dark(#fff, #0d1a13) } :focus-visible { outline: 2px solid var(--accent); outline-offset: 1px }
nav { border-right: 1px solid var(--line); overflow: auto; padding: 12px; display: flex; flex-direction: column; gap: 6px } nav p { color: var(--soft); margin: 8px }
nav button { text-align: left; border-color: transparent; background: none; display: flex; justify-content: space-between } nav button[aria-current=true] { background: var(--panel); border-color: var(--line); font-weight: 600 }
nav section { border: 1px solid var(--accent); border-radius: 10px; padding: 12px; background: var(--panel) } nav section p { margin: 0 0 8px; color: inherit } nav label { display: flex; gap: 6px; align-items: center; color: var(--soft); margin-bottom: 8px }
main { display: flex; flex-direction: column; min-height: 0 } ol { flex: 1; overflow: auto; list-style: none; margin: 0; padding: 20px; display: flex; flex-direction: column; gap: 10px }
li { max-width: min(70%, 560px); align-self: flex-end; background: light-dark(#cdeedb, #1f4a34); border-radius: 12px; padding: 8px 13px; white-space: pre-wrap; overflow-wrap: anywhere } li.bot { align-self: flex-start; background: var(--panel) } li small { display: block; color: var(--soft) } li a { color: inherit }
form { display: flex; gap: 8px; padding: 12px 20px; border-top: 1px solid var(--line); align-items: end } textarea { flex: 1; resize: none; height: 42px } input[type=file] { width: 210px }`;

/**
 * The result depends on the language and the fixed list of people alone. It is therefore the same
 * page under `/` and `/scan/<code>`: the code in the path isn't read, and the scan shows up in the
 * list of chats, as any open scan does.
 */
export function phonePage(isChinese: boolean): string {
  // The two versions must each fit where they are used. The `waits` text follows a messenger's
  // name directly, so the English one begins with a space, giving "WeCom shows a code to scan",
  // and the Chinese one doesn't.
  const say = (chinese: string, english: string) => (isChinese ? chinese : english);
  // Ids and names go into the markup unescaped, so entries of `people` must not contain quotes or
  // angle brackets. The browser preselects the first option, which is also the person the server
  // assumes when a request names none that it knows.
  const options = people.map(({ id, name }) => `<option value="${id}">${name}</option>`).join("");
  // The script finds its elements by these ids, so a renamed id must change there too. Its tag
  // comes last because it runs as soon as it is loaded and needs the elements above to exist. It
  // must stay a classic script, since `document.currentScript`, from which it reads its texts, is
  // null in a module. `encodeURIComponent` keeps the JSON within the attribute: a double quote
  // becomes `%22` and can't end it early. The script reverses this with `decodeURIComponent` and
  // `JSON.parse`.
  return `<!doctype html><html lang="${isChinese ? "zh-CN" : "en"}"><meta charset="utf-8"><meta name="viewport" content="width=device-width">
<title>${say("示例手机", "Example phone")}</title><style>${STYLE}</style>
<header><strong>${say("示例手机", "Example phone")}</strong><label>${say("身份", "Write as")} <select id="person">${options}</select></label></header>
<nav id="chats" aria-label="${say("会话", "Chats")}"></nav>
<main><ol id="messages" aria-live="polite"></ol>
<form id="composer" hidden><textarea id="text" aria-label="${say("消息", "Message")}" placeholder="${say("写消息，回车发送", "Write a message, Enter sends it")}"></textarea>
<input id="file" type="file" aria-label="${say("文件", "File")}"><button class="main">${say("发送", "Send")}</button></form></main>
<script src="/app/phone.js" data-texts="${encodeURIComponent(
    JSON.stringify({
      names: Object.fromEntries(
        Object.entries(NAMES).map(([id, [chinese, english]]) => [id, say(chinese, english)]),
      ),
      empty: say(
        "还没有机器人。在桌面端连接一个渠道，它的二维码会出现在这里。",
        "No bots yet. Connect a channel on the desktop, and its code appears here.",
      ),
      waits: say("的二维码等待扫描", " shows a code to scan"),
      scan: say("扫描并确认", "Scan and confirm"),
      verify: say("要求验证码", "Ask for digits"),
      digits: say("在桌面端输入：", "Type on the desktop: "),
      remove: say("移除", "Remove"),
      isWaiting: say("未送达", "Not delivered yet"),
    }),
  )}"></script></html>`;
}

/** Texts are only ever set as text, so nothing that a bot sends becomes part of the page. */
export const PHONE_SCRIPT = `
const texts = JSON.parse(decodeURIComponent(document.currentScript.dataset.texts));
const find = (id) => document.getElementById(id);
const make = (tag, text, values = {}) => Object.assign(document.createElement(tag), { textContent: text }, values);
const post = (path, body) => fetch("/app/" + path, { method: "POST", headers: { "Content-Type": "application/json" }, body: JSON.stringify(body) });
let selected, shown;
function draw({ bots, scans, messages }) {
  if (!bots.some(({ id }) => id === selected)) selected = bots.at(-1)?.id;
  const chats = scans.map(({ code, messenger, digits }) => {
    const box = make("section", "");
    if (digits) { box.append(make("p", texts.digits + digits)); return box; }
    const verify = make("input", "", { type: "checkbox" });
    const label = make("label", ""); label.append(verify, texts.verify);
    const scan = make("button", texts.scan, { className: "main", onclick: async () => { await post("scan", { code, personId: find("person").value, verify: verify.checked }); selected = shown = undefined; load(); } });
    box.append(make("p", texts.names[messenger] + texts.waits), ...(messenger === "weixin" ? [label] : []), scan);
    return box;
  });
  for (const { id, messenger } of bots) {
    const chat = make("button", texts.names[messenger], { onclick: () => { selected = id; shown = undefined; load(); } });
    chat.setAttribute("aria-current", String(id === selected));
    const remove = make("button", texts.remove, { onclick: () => post("remove", { botId: id }) });
    chats.push(chat, ...(id === selected ? [remove] : []));
  }
  find("chats").replaceChildren(...(chats.length ? chats : [make("p", texts.empty)]));
  find("composer").hidden = selected === undefined;
  const person = find("person").value;
  const list = find("messages");
  list.replaceChildren(...messages.filter(({ botId, personId }) => botId === selected && personId === person).map((message) => {
    const item = make("li", message.text, { className: message.isFromBot ? "bot" : "" });
    if (message.file) item.append(make("a", message.file.name, { href: "/app/file?id=" + encodeURIComponent(message.file.id) }));
    if (!message.isFromBot && !message.isDelivered) item.append(make("small", texts.isWaiting));
    return item;
  }));
  list.scrollTop = list.scrollHeight;
}
async function load() {
  const text = await (await fetch("/app/state")).text().catch(() => shown);
  if (text !== shown && text) draw(JSON.parse(text));
  shown = text;
}
find("person").onchange = () => { shown = undefined; load(); };
find("text").onkeydown = (event) => { if (event.key === "Enter" && !event.shiftKey && !event.isComposing && event.keyCode !== 229) { event.preventDefault(); find("composer").requestSubmit(); } };
find("composer").onsubmit = async (event) => {
  event.preventDefault();
  const message = { botId: selected, personId: find("person").value, text: find("text").value };
  const [file] = find("file").files;
  if (file) message.file = { name: file.name, base64: await new Promise((resolve) => { const reader = new FileReader(); reader.onload = () => resolve(reader.result.split(",")[1] ?? ""); reader.readAsDataURL(file); }) };
  if (!file && !message.text.trim()) return;
  find("text").value = find("file").value = "";
  await post("send", message); await load();
};
(async () => { for (;;) { await load().catch(() => {}); await new Promise((resolve) => setTimeout(resolve, 700)); } })();
`;
