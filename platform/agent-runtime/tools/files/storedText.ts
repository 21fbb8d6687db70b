import type { Locale } from "@corvane/localization/locales.ts";
import { BYTE_ORDER_MARK, decodeStored, encodeStored } from "@corvane/node/storedText.ts";
import { encodingOf } from "../encoding.ts";
import { ToolFailure } from "../tool.ts";

/** A file's text, with its byte order mark, and how its bytes stand for it. */
export interface StoredText {
  readonly content: string;
  readonly encoding: string;
}

/** Refuses a file whose encoding was guessed wrongly: the same text would not give the same bytes. */
export async function readStoredText(bytes: Buffer, name: string, locale: Locale): Promise<StoredText> {
  const encoding = encodingOf(bytes, locale);
  if (encoding) {
    const content = decodeStored(bytes, encoding);
    if (bytes.equals(await encodeStored(content, encoding))) return { content, encoding };
  }
  throw new ToolFailure(
    "TOOL_FILE_NOT_TEXT",
    `${name} is no text in an encoding that is known here: changing it would damage it.`,
  );
}

/** A changed text in the file's own encoding. */
export async function storeText(content: string, encoding: string, name: string): Promise<Buffer> {
  const bytes = await encodeStored(content, encoding);
  const stored = decodeStored(bytes, encoding);
  if (stored === content || encoding.startsWith("utf")) return bytes;
  const storedCharacters = Array.from(stored);
  const missing = Array.from(content).find((character, at) => character !== storedCharacters[at]);
  throw new ToolFailure(
    "TOOL_INPUT_INVALID",
    `${name} is stored as ${encoding}, which has no ${JSON.stringify(missing)}. Write it without that character.`,
  );
}

/** Without a mark, Excel reads a CSV file in the system's old encoding. */
export const newText = (name: string, content: string): string =>
  /\.csv$/i.test(name) && /\P{ASCII}/u.test(content) && !content.startsWith(BYTE_ORDER_MARK)
    ? BYTE_ORDER_MARK + content
    : content;
