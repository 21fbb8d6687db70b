import { toUtf8 } from "../text/encoding.ts";
import { importMediaType } from "./files.ts";

/**
 * Agents, people and programs take a skill's Markdown for UTF-8, so it becomes that where it enters a skill. Other
 * texts stay as they are, since scripts may read them in their own encoding.
 */
export const withUtf8Markdown = <Bytes extends Uint8Array>(
  path: string,
  mediaType: string,
  bytes: Bytes,
): Bytes | Uint8Array<ArrayBuffer> =>
  importMediaType(path, mediaType) === "text/markdown" ? toUtf8(bytes) : bytes;
