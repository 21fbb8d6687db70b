/*
 * Keeps a 32-byte key in a private file and seals texts with AES-256-GCM. Sealing and opening
 * share one layout, whose offsets follow from the constants here and the length of the caller's
 * format, so both must be given the same format and context. Whoever needs the key gets it by
 * reading or creating the file first; the sealing functions never touch the disk.
 */
import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import { chmod, lstat, mkdir, readFile } from "node:fs/promises";
import path from "node:path";
import { createFileAtomically } from "./atomicWrite.ts";
import { isMissing } from "./readText.ts";

const ALGORITHM = "aes-256-gcm";
const KEY_BYTES = 32;
/**
 * Sealed texts do not record these lengths: after a change, those already stored could no longer
 * be opened.
 */
const NONCE_BYTES = 12;
const TAG_BYTES = 16;

const keyFile = (root: string) => path.join(root, "local-storage-v1.key");

/** Fails with any other file in the key's place. */
export async function readSealingKey(root: string): Promise<Buffer | undefined> {
  const file = keyFile(root);
  // `lstat` does not follow links, so a link in the key's place is no file and is refused below.
  // Only a missing file leaves the status undefined.
  const status = await lstat(file).catch((failure: unknown) => {
    if (!isMissing(failure)) throw failure;
  });
  if (!status) return undefined;
  if (!status.isFile() || status.size !== KEY_BYTES) throw new Error("SEALING_KEY_INVALID");
  return readFile(file);
}

/** The key is a private file and not in the system's keyring, so that no start ever asks for a password. */
export async function readOrCreateSealingKey(root: string): Promise<Buffer> {
  await mkdir(root, { recursive: true, mode: 0o700 });
  // `mkdir` is content with a link to a folder; this is not.
  if (!(await lstat(root)).isDirectory()) throw new Error("SEALING_KEY_INVALID");
  // The mode given to `mkdir` does not reach a folder that existed before.
  await chmod(root, 0o700);
  let key = await readSealingKey(root);
  if (!key) {
    const drawn = randomBytes(KEY_BYTES);
    // The drawn key may be used only when it is the one on disk, or what it seals could not be
    // opened after the next start.
    if (await createFileAtomically(keyFile(root), drawn)) return drawn;
    // Another process was faster.
    drawn.fill(0);
    key = await readSealingKey(root);
  }
  // The file may have vanished again, or changed its length between the check and the read.
  if (key?.length !== KEY_BYTES) {
    key?.fill(0);
    throw new Error("SEALING_KEY_INVALID");
  }
  await chmod(keyFile(root), 0o600);
  return key;
}

/** Format, nonce, tag and text. It opens only with the same key, format and context. */
export function sealText(key: Buffer, format: Buffer, context: Buffer, text: string): Buffer {
  const nonce = randomBytes(NONCE_BYTES);
  const cipher = createCipheriv(ALGORITHM, key, nonce).setAAD(context);
  const sealed = Buffer.concat([cipher.update(text, "utf8"), cipher.final()]);
  // The tag can be asked for only after `final()`, so the text is sealed before the parts are
  // joined.
  return Buffer.concat([format, nonce, cipher.getAuthTag(), sealed]);
}

/**
 * Tells the shape only, not whether a key fits. With a format of 6 bytes the least is 34, which is
 * an empty text.
 */
export const isSealed = (bytes: Buffer, format: Buffer): boolean =>
  bytes.length >= format.length + NONCE_BYTES + TAG_BYTES && bytes.subarray(0, format.length).equals(format);

export function openSealedText(key: Buffer, format: Buffer, context: Buffer, bytes: Buffer): string {
  if (!isSealed(bytes, format)) throw new Error("SEALED_TEXT_INVALID");
  // With a format of 6 bytes, the nonce takes bytes 6 to 17, the tag 18 to 33, and the text starts
  // at 34.
  const tagStart = format.length + NONCE_BYTES;
  const textStart = tagStart + TAG_BYTES;
  const decipher = createDecipheriv(ALGORITHM, key, bytes.subarray(format.length, tagStart), {
    authTagLength: TAG_BYTES,
  })
    .setAAD(context)
    .setAuthTag(bytes.subarray(tagStart, textStart));
  // `final()` throws when the tag does not match, so nothing that `update` has decrypted gets out
  // before the check.
  return Buffer.concat([decipher.update(bytes.subarray(textStart)), decipher.final()]).toString("utf8");
}
