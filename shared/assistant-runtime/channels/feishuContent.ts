import { trimText } from "@corvane/client-sdk/text/trimText.ts";
import { isRecord, parseJson } from "@corvane/client-sdk/validation/values.ts";
import { textIn, type JsonRecord } from "./http.ts";

const withoutProtocol = (address: string) => address.replace(/^https?:\/\/|\/$/g, "");

/** Of a link people often see only the page's title, but agents need its address. */
function partText(part: unknown): string {
  const [text, address] = [textIn(part, "text"), textIn(part, "href")];
  if (address && !text.includes(withoutProtocol(address))) return text ? `${text} (${address})` : address;
  const name = textIn(part, "user_name");
  return text || (name ? `@${name}` : textIn(part, "user_id"));
}

const isFile = (part: unknown) => Boolean(textIn(part, "image_key") || textIn(part, "file_key"));

/** With its empty lines, but none for a picture. */
const postText = (content: unknown): string => {
  const lines =
    isRecord(content) && Array.isArray(content["content"]) ? (content["content"] as unknown[]) : [];
  const rows = lines.flatMap((line) => {
    const parts: unknown[] = Array.isArray(line) ? line : [];
    return parts.length > 0 && parts.every(isFile) ? [] : parts.map(partText).join("");
  });
  const title = textIn(content, "title");
  return trimText([...(title ? [title] : []), ...rows].join("\n"));
};

/** The files of a message's content, as `download` takes them. */
function filesIn(messageId: string, content: JsonRecord): string[] {
  const image = textIn(content, "image_key");
  const file = textIn(content, "file_key");
  const nested = Array.isArray(content["content"])
    ? (content["content"] as unknown[]).flat().filter(isRecord)
    : [];
  return [
    ...(file ? [JSON.stringify([messageId, file, "file", textIn(content, "file_name") || "file"])] : []),
    // A video's image is its preview.
    ...(image && !file ? [JSON.stringify([messageId, image, "image", "image.png"])] : []),
    ...nested.flatMap((part) => filesIn(messageId, part)),
  ];
}

/** The service doesn't give what their keys name. */
const WITHOUT_FILES: ReadonlySet<unknown> = new Set(["sticker", "folder"]);

/** The text and the files of a message, which names people by keys of its own. */
export function readContent(messageId: string, type: unknown, json: string, mentions: unknown) {
  const parsed = parseJson(json);
  const record = isRecord(parsed) ? parsed : {};
  const names = new Map(
    (Array.isArray(mentions) ? mentions : []).map((each) => [textIn(each, "key"), textIn(each, "name")]),
  );
  const text = type === "post" ? postText(record) : textIn(record, "text");
  // A recording has no name, and only its ending says that it can be listened to.
  const content = type === "audio" ? { ...record, file_name: "voice.ogg" } : record;
  return {
    text: text.replace(/@_user_\d+/g, (key) => (names.get(key) ? `@${names.get(key)}` : key)),
    files: WITHOUT_FILES.has(type) ? [] : filesIn(messageId, content),
  };
}
