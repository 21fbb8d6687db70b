import { MENTION_TOKEN } from "../messages/mentionTokens.ts";
import { toPlainText } from "../validation/values.ts";

const MAX_TITLE_LENGTH = 60;
const CJK = /[\u3040-\u30ff\u3400-\u9fff\uac00-\ud7af]/;
const POLITE_PREFIX = /^(?:请(?:帮我|协助)?|麻烦(?:帮我)?|帮我|please\b)\s*/i;

const oneLine = (text: string) => toPlainText(text).replace(/\s+/g, " ").trim();

function shape(title: string): string {
  const characters = Array.from(title);
  return characters.length > MAX_TITLE_LENGTH
    ? `${characters
        .slice(0, MAX_TITLE_LENGTH - 1)
        .join("")
        .replace(/[\s,，、:：;；\-—]+$/, "")}…`
    : title;
}

const firstRequest = (text: string) =>
  (text.split(/[。！？!?；;]/, 1)[0]?.trim() || text).replace(POLITE_PREFIX, "").trim();

/** The title of a new item until a model has written one. `fileNames` are those of its attachments. */
export function fallbackQuickWorkItemTitle(text: string, fileNames: readonly string[] = []): string {
  const prepared = oneLine(text.replace(MENTION_TOKEN, " "));
  const names = fileNames
    .map((name) => oneLine(name.replace(/^.*[\\/]/, "").replace(/(?<=.)\.\w{1,8}$/, "")))
    .filter(Boolean);
  if (names.length === 0) return prepared === "" ? "未命名任务" : shape(firstRequest(prepared) || prepared);
  const joined = names.slice(0, 2).join(CJK.test(prepared + names.join("")) ? "、" : " & ");
  const remainder = firstRequest(prepared);
  return shape(remainder === "" || CJK.test(remainder) ? joined + remainder : `${joined} ${remainder}`);
}

/** What an item asks for, as one text. A title that only shortens the description isn't said twice. */
export function workItemRequest({
  title,
  description = "",
}: {
  readonly title: string;
  readonly description?: string | undefined;
}): string {
  if (description === "") return title;
  // "Invoice 1" isn't said by "Invoice 12 shows the form". A long title may only be cut off.
  const isOther =
    title.length < MAX_TITLE_LENGTH - 1 && /^[\p{Script=Latin}\p{N}]/u.test(description.slice(title.length));
  const isRepeated =
    (description.startsWith(title) && !isOther) || fallbackQuickWorkItemTitle(description) === title;
  return isRepeated ? description : `${title}\n\n${description}`;
}
