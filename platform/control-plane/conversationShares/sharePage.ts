import { setImmediate } from "node:timers/promises";
import type {
  ConversationShareMessage,
  ConversationShareSnapshot,
  ConversationShareStep,
} from "@corvane/client-sdk/sharing/types.ts";
import { markdownToHtml } from "@corvane/client-sdk/structuredViews/markdownHtml.ts";
import { isTooCostlyToParse } from "@corvane/client-sdk/text/markdownCost.ts";
import { createFormatter } from "@corvane/localization/intl.ts";
import type { Locale } from "@corvane/localization/locales.ts";
import { formatMessage } from "@corvane/localization/messageFormat.ts";
import { conversationShareMessages } from "@corvane/localization/messages/conversationShare.ts";
import { escapeHtml } from "@corvane/client-sdk/text/html.ts";
import { literalHtml } from "@corvane/client-sdk/text/literalHtml.ts";
import { literalBlocks } from "@corvane/client-sdk/text/literalText.ts";

export const SHARE_FILE_PATH = "/share/file";

/** Longer messages are shown as plain text: parsing them would hold up the server. */
const MAX_MARKDOWN_LENGTH = 100_000;

export interface PublishedShare extends ConversationShareSnapshot {
  readonly createdAt: string;
  /** Its author's; earlier shares lack it. */
  readonly timeZone?: string | undefined;
  /** By "<message index>.<attachment index>". */
  readonly fileIds: Readonly<Record<string, string>>;
}

const STYLE = `
  :root { color-scheme: light dark; font: 0.9375rem/1.7 system-ui, sans-serif; overflow-wrap: anywhere;
    --line: light-dark(#dce0e2, #293034); --fill: light-dark(#f0f3f3, #20282b); --muted: light-dark(#515f64, #a2abaf); }
  body { background: light-dark(#fff, #171e21); color: light-dark(#19282e, #e5ebec); margin: 0 auto; max-width: 50rem; padding: 1.5rem 1.25rem 4rem; }
  header { border-bottom: 1px solid var(--line); margin-bottom: 2rem; }
  h1 { font-size: 1.5rem; line-height: 1.3; margin: 1.5rem 0 0.25rem; }
  h2, h3 { font-size: 1.0625rem; }
  a { color: light-dark(#126688, #7cc6e4); }
  article { margin: 1.25rem 0; }
  .user { background: var(--fill); border-radius: 1rem; margin-left: auto; max-width: 85%; padding: 0.5rem 1rem; width: fit-content; }
  .plain { white-space: pre-wrap; }
  .note, details { color: var(--muted); font-size: 0.8125rem; }
  .failed { color: light-dark(#ae331f, #f69484); }
  summary { cursor: pointer; }
  details > :not(summary) { margin: 0.25rem 0 0.25rem 1rem; }
  code, pre { background: var(--fill); border-radius: 0.375rem; font: 0.8125rem/1.6 ui-monospace, monospace; }
  :not(pre) > code { padding: 0.1rem 0.3rem; }
  pre { max-height: 30rem; overflow: auto; padding: 0.75rem 1rem; }
  table { border-collapse: collapse; display: block; overflow-x: auto; overflow-wrap: normal; }
  th, td { border: 1px solid var(--line); padding: 0.375rem 0.75rem; }
  .user p, .user table { margin: 0; }
  blockquote { border-left: 2px solid var(--line); color: var(--muted); margin-left: 0; padding-left: 1rem; }`;

const text = (key: keyof typeof conversationShareMessages, locale: Locale) =>
  escapeHtml(formatMessage(conversationShareMessages[key], locale));

const layout = (locale: Locale, title: string, body: string) => `<!doctype html>
<html lang="${locale}">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>${title}</title>
<style>${STYLE}</style>
<strong class="conversation-share-brand">Corvane</strong>
${body}
</html>`;

export const missingSharePage = (locale: Locale): string =>
  layout(locale, "Corvane", `<main><h1>${text("conversationShare.page.missing", locale)}</h1></main>`);

function renderStep({ label, failed, input, output }: ConversationShareStep): string {
  const details = [input, output]
    .flatMap((each) => (each ? [`<pre>${escapeHtml(each)}</pre>`] : []))
    .join("");
  const title = `<span${failed ? ' class="failed"' : ""}>${escapeHtml(label)}</span>`;
  return details ? `<details><summary>${title}</summary>${details}</details>` : `<p>${title}</p>`;
}

function renderMessage(
  id: string,
  { locale, fileIds }: PublishedShare,
  message: ConversationShareMessage,
  index: number,
): string {
  const { role, attachments, process = [] } = message;
  // Code is copied from here, so what people typed stays as it is, unless a table lacks its columns then.
  const isPlain =
    message.text.length > MAX_MARKDOWN_LENGTH ||
    isTooCostlyToParse(message.text) ||
    (role === "user" && literalBlocks(message.text).every(({ kind }) => kind !== "columns"));
  const steps = `<details class="conversation-share-process"><summary>${text("conversationShare.processTitle", locale)}</summary>${process.map(renderStep).join("")}</details>`;
  const files = attachments.map(({ name, size }, position) => {
    const place = `${index}.${position}`;
    const label =
      place in fileIds
        ? `<a href="${SHARE_FILE_PATH}?shareid=${id}&amp;file=${place}">${escapeHtml(name)}</a>`
        : escapeHtml(name);
    return `<div class="note">${label} · ${createFormatter(locale).bytes(size)}</div>`;
  });
  const draw = role === "user" ? literalHtml : markdownToHtml;
  const body = isPlain ? `<div class="plain">${escapeHtml(message.text)}</div>` : draw(message.text);
  return `<article class="${role}">${process.length > 0 ? steps : ""}${body}${files.join("")}</article>`;
}

export async function sharePage(id: string, share: PublishedShare): Promise<string> {
  const { locale, createdAt, timeZone, messages } = share;
  const articles: string[] = [];
  for (const [index, message] of messages.entries()) {
    articles.push(renderMessage(id, share, message, index));
    // Other requests get their turn during a long conversation.
    await setImmediate();
  }
  const title = escapeHtml(share.title);
  const date = createFormatter(locale).date(createdAt, { dateStyle: "medium", timeZone });
  const note = `${date} · ${text("conversationShare.page.notice", locale)}`;
  return layout(
    locale,
    `${title} · Corvane`,
    `<header><h1>${title}</h1><p class="note">${note}</p></header><main>${articles.join("\n")}</main>`,
  );
}
