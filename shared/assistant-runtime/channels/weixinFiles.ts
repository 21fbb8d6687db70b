/*
 * Moves files between a chat channel and its file server, encrypted with AES-128 in ECB mode. For
 * a received item, fileInItem packs name, key and place into one JSON string, which downloadFile
 * later unpacks, fetches and decrypts. For sending, uploadFile encrypts under a fresh key, asks
 * `request` for a place, posts the bytes there and returns an item that carries the key and the
 * parameter from the response.
 */
import { createCipheriv, createDecipheriv, createHash, randomBytes } from "node:crypto";
import type { ChannelFile } from "./contract.ts";
import { call, recordIn, requireText, textIn, type JsonRecord } from "./http.ts";
import { namedFile } from "./receivedFiles.ts";

const FILE_TIMEOUT_MS = 120_000;
const IMAGE = /\.(?:png|jpe?g|gif|webp|bmp)$/i;

/**
 * The cipher's default padding adds 1 to 16 bytes: 100 bytes become 112, and 16 become 32.
 */
export function encryptFile(bytes: Uint8Array, key: Buffer): Buffer<ArrayBuffer> {
  const cipher = createCipheriv("aes-128-ecb", key, null);
  return Buffer.concat([cipher.update(bytes), cipher.final()]);
}

export function decryptFile(bytes: Uint8Array, key: Buffer): Buffer<ArrayBuffer> {
  const decipher = createDecipheriv("aes-128-ecb", key, null);
  return Buffer.concat([decipher.update(bytes), decipher.final()]);
}

/** The 16 bytes come in base64, as they are or as 32 hexadecimal digits. */
function readKey(text: string): Buffer {
  const bytes = Buffer.from(text, "base64");
  // In the second form, 32 digits decode to 32 bytes of text, which read as hexadecimal give the
  // 16 of the key. uploadFile writes its `aes_key` that way.
  return bytes.length === 16 ? bytes : Buffer.from(bytes.toString("latin1"), "hex");
}

const FILE_ITEMS = {
  2: ["image_item", "image.jpg"],
  4: ["file_item", "file"],
  5: ["video_item", "video.mp4"],
} as const;

/** The file of a message's item, as `downloadFile` takes it. */
export function fileInItem(item: JsonRecord): string[] {
  const known = FILE_ITEMS[item["type"] as keyof typeof FILE_ITEMS];
  if (!known) return [];
  const [kind, name] = known;
  const content = recordIn(item, kind);
  const media = recordIn(content, "media");
  const hexKey = kind === "image_item" ? textIn(content, "aeskey") : "";
  // An image's own hexadecimal key goes before the one in `media`, and is rewritten as base64 of
  // its raw bytes, so that readKey can take either.
  const key = hexKey ? Buffer.from(hexKey, "hex").toString("base64") : textIn(media, "aes_key");
  const query = textIn(media, "encrypt_query_param");
  // downloadFile takes these four by position, so both sides must keep the same order.
  return [JSON.stringify([textIn(content, "file_name") || name, key, textIn(media, "full_url"), query])];
}

export async function downloadFile(file: string, filesOrigin: string): Promise<ChannelFile> {
  const [fileName, key, url, query] = JSON.parse(file) as [string, string, string, string];
  const address = url || `${filesOrigin}/c2c/download?encrypted_query_param=${encodeURIComponent(query)}`;
  const response = await call(address, { timeoutMs: FILE_TIMEOUT_MS });
  const encrypted = new Uint8Array(await response.arrayBuffer());
  // Without a key, the bytes are kept as they came.
  const bytes = key ? decryptFile(encrypted, readKey(key)) : encrypted;
  return namedFile(fileName, new Uint8Array(bytes));
}

/** Returns the item that a message shows the file with. */
export async function uploadFile(
  { fileName, bytes }: ChannelFile,
  recipient: string,
  filesOrigin: string,
  request: (path: string, body: JsonRecord) => Promise<JsonRecord>,
): Promise<JsonRecord> {
  const isImage = IMAGE.test(fileName);
  const key = randomBytes(16);
  const fileKey = randomBytes(16).toString("hex");
  // Encrypted before the place is requested, because `filesize` is the padded length while
  // `rawsize` and the MD5 describe the plain bytes.
  const encrypted = encryptFile(bytes, key);
  const place = await request("/ilink/bot/getuploadurl", {
    filekey: fileKey,
    media_type: isImage ? 1 : 3,
    to_user_id: recipient,
    rawsize: bytes.length,
    rawfilemd5: createHash("md5").update(bytes).digest("hex"),
    filesize: encrypted.length,
    no_need_thumb: true,
    aeskey: key.toString("hex"),
  });
  const query = `encrypted_query_param=${encodeURIComponent(textIn(place, "upload_param"))}&filekey=${fileKey}`;
  const response = await call(textIn(place, "upload_full_url") || `${filesOrigin}/c2c/upload?${query}`, {
    body: encrypted,
    headers: { "Content-Type": "application/octet-stream" },
    timeoutMs: FILE_TIMEOUT_MS,
  });
  const media = {
    encrypt_query_param: requireText({ value: response.headers.get("x-encrypted-param") }, "value"),
    aes_key: Buffer.from(key.toString("hex")).toString("base64"),
    encrypt_type: 1,
  };
  return isImage
    ? { type: 2, image_item: { media, mid_size: encrypted.length } }
    : { type: 4, file_item: { media, file_name: fileName, len: String(bytes.length) } };
}
