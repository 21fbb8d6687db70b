import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import { readFile } from "node:fs/promises";
import type { ShellSecrets } from "../../../platform/desktop-shell/index.ts";
import { writeFileAtomically } from "../files/atomicWrite.ts";
import { readTextIfPresent } from "../files/readText.ts";

const PREFIX = "sealed:v1:";
const FILE_KEY_PREFIX = "sealed:file:v1:";
const CIPHER = "aes-256-gcm";
const IV_BYTES = 12;
const TAG_BYTES = 16;

/** The form of a key for a file, or `undefined` where the system has no usable secret store. */
export async function sealKey(secrets: ShellSecrets, key: string): Promise<string | undefined> {
  if (key === "" || key.startsWith(PREFIX) || key.startsWith(FILE_KEY_PREFIX)) return key;
  if (!(await secrets.available())) return undefined;
  return PREFIX + Buffer.from(await secrets.encrypt(key)).toString("base64");
}

/**
 * For systems without a secret store. The encryption key lies elsewhere, so a copy or a search of the agent's
 * home reveals nothing; a program of the user's that reads both files is not kept out. Calls must not overlap.
 */
export async function sealWithKeyFile(keyFile: string, key: string): Promise<string> {
  let fileKey = Buffer.from((await readTextIfPresent(keyFile)) ?? "", "base64");
  if (fileKey.length !== 32) {
    fileKey = randomBytes(32);
    await writeFileAtomically(keyFile, fileKey.toString("base64"));
  }
  const iv = randomBytes(IV_BYTES);
  const cipher = createCipheriv(CIPHER, fileKey, iv);
  const content = Buffer.concat([cipher.update(key, "utf8"), cipher.final()]);
  return FILE_KEY_PREFIX + Buffer.concat([iv, cipher.getAuthTag(), content]).toString("base64");
}

async function unsealWithKeyFile(keyFile: string, stored: string): Promise<string> {
  const fileKey = Buffer.from(await readFile(keyFile, "utf8"), "base64");
  const bytes = Buffer.from(stored.slice(FILE_KEY_PREFIX.length), "base64");
  const decipher = createDecipheriv(CIPHER, fileKey, bytes.subarray(0, IV_BYTES), {
    authTagLength: TAG_BYTES,
  });
  decipher.setAuthTag(bytes.subarray(IV_BYTES, IV_BYTES + TAG_BYTES));
  return Buffer.concat([decipher.update(bytes.subarray(IV_BYTES + TAG_BYTES)), decipher.final()]).toString();
}

/** A key that was stored unsealed is returned as it is. */
export async function unsealKey(secrets: ShellSecrets, keyFile: string, stored: string): Promise<string> {
  if (stored.startsWith(FILE_KEY_PREFIX)) return unsealWithKeyFile(keyFile, stored);
  return stored.startsWith(PREFIX)
    ? secrets.decrypt(Buffer.from(stored.slice(PREFIX.length), "base64"))
    : stored;
}
