import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import { chmod, lstat, mkdir, readFile } from "node:fs/promises";
import path from "node:path";
import { createFileAtomically } from "./atomicWrite.ts";
import { isMissing } from "./readText.ts";

const ALGORITHM = "aes-256-gcm";
const KEY_BYTES = 32;
const NONCE_BYTES = 12;
const TAG_BYTES = 16;
const FORMAT = Buffer.from("CVNDS1");
const AAD = Buffer.from("corvane.desktop.desensitization.storage.1");

/** Callers decide by this code alone; what went wrong is nobody's business. */
function unavailable(): never {
  throw new Error("DESENSITIZATION_LOCAL_STORAGE_UNAVAILABLE");
}

async function readExistingKey(file: string): Promise<Buffer | undefined> {
  const status = await lstat(file).catch((failure: unknown) => {
    if (!isMissing(failure)) throw failure;
  });
  if (!status) return undefined;
  if (!status.isFile() || status.size !== KEY_BYTES) unavailable();
  return readFile(file);
}

async function readOrCreateKey(root: string): Promise<Buffer> {
  await mkdir(root, { recursive: true, mode: 0o700 });
  await chmod(root, 0o700);
  const file = path.join(root, "local-storage-v1.key");
  let key = await readExistingKey(file);
  if (!key) {
    const drawn = randomBytes(KEY_BYTES);
    if (await createFileAtomically(file, drawn)) return drawn;
    // Another process was faster.
    drawn.fill(0);
    key = await readExistingKey(file);
  }
  if (key?.length !== KEY_BYTES) {
    key?.fill(0);
    return unavailable();
  }
  await chmod(file, 0o600);
  return key;
}

/**
 * Seals texts that neither another program nor a copy of their files may give away. The key is a private
 * file and not in the system's keyring, so that no start ever asks for a password.
 */
export class ApplicationDesensitizationSecureStorage {
  readonly #key: Buffer | undefined;

  private constructor(key: Buffer | undefined) {
    this.#key = key;
  }

  /** Never fails; without a usable key, the storage is unavailable. */
  static async open(root: string): Promise<ApplicationDesensitizationSecureStorage> {
    return new ApplicationDesensitizationSecureStorage(await readOrCreateKey(root).catch(() => undefined));
  }

  isAvailable(): boolean {
    return this.#key !== undefined;
  }

  encrypt(text: string): Buffer {
    const nonce = randomBytes(NONCE_BYTES);
    const cipher = createCipheriv(ALGORITHM, this.#key ?? unavailable(), nonce).setAAD(AAD);
    const sealed = Buffer.concat([cipher.update(text, "utf8"), cipher.final()]);
    return Buffer.concat([FORMAT, nonce, cipher.getAuthTag(), sealed]);
  }

  decrypt(sealed: Uint8Array): string {
    const key = this.#key ?? unavailable();
    const bytes = Buffer.from(sealed.buffer, sealed.byteOffset, sealed.length);
    const [tagStart, textStart] = [FORMAT.length + NONCE_BYTES, FORMAT.length + NONCE_BYTES + TAG_BYTES];
    if (bytes.length < textStart || !bytes.subarray(0, FORMAT.length).equals(FORMAT)) unavailable();
    const options = { authTagLength: TAG_BYTES };
    const decipher = createDecipheriv(ALGORITHM, key, bytes.subarray(FORMAT.length, tagStart), options)
      .setAAD(AAD)
      .setAuthTag(bytes.subarray(tagStart, textStart));
    try {
      return Buffer.concat([decipher.update(bytes.subarray(textStart)), decipher.final()]).toString("utf8");
    } catch {
      return unavailable();
    }
  }
}
