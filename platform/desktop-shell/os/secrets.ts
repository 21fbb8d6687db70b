import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import type { ShellSecrets } from "../interface.ts";
import type { Keyring } from "./keyring.ts";

const CIPHER = "aes-256-gcm";
const KEY_LENGTH = 32;
const NONCE_LENGTH = 12;
const TAG_LENGTH = 16;
const FORMAT = 1;
const TEXT_START = 1 + NONCE_LENGTH + TAG_LENGTH;

/** Encrypts with one random key, which the system's keyring keeps for the user. */
export class Secrets implements ShellSecrets {
  readonly #openKeyring: () => Keyring;
  #opened: Keyring | undefined;
  #key: Promise<Buffer> | undefined;

  constructor(openKeyring: () => Keyring) {
    this.#openKeyring = openKeyring;
  }

  available(): Promise<boolean> {
    return this.#keyring.available();
  }

  async encrypt(text: string): Promise<Uint8Array> {
    const nonce = randomBytes(NONCE_LENGTH);
    const cipher = createCipheriv(CIPHER, await this.#loadKey(), nonce);
    const encrypted = Buffer.concat([cipher.update(text, "utf8"), cipher.final()]);
    return Buffer.concat([Buffer.of(FORMAT), nonce, cipher.getAuthTag(), encrypted]);
  }

  async decrypt(bytes: Uint8Array): Promise<string> {
    if (bytes[0] !== FORMAT || bytes.length < TEXT_START) throw new Error("These bytes hold no secret");
    const nonce = bytes.subarray(1, 1 + NONCE_LENGTH);
    const decipher = createDecipheriv(CIPHER, await this.#loadKey(), nonce, {
      authTagLength: TAG_LENGTH,
    });
    decipher.setAuthTag(bytes.subarray(1 + NONCE_LENGTH, TEXT_START));
    return Buffer.concat([decipher.update(bytes.subarray(TEXT_START)), decipher.final()]).toString("utf8");
  }

  /** By its first use the application has its name. */
  get #keyring(): Keyring {
    return (this.#opened ??= this.#openKeyring());
  }

  /** Read once per run, on first use; after a failure the next caller retries. */
  #loadKey(): Promise<Buffer> {
    this.#key ??= this.#readKey().catch((error: unknown) => {
      this.#key = undefined;
      throw error;
    });
    return this.#key;
  }

  async #readKey(): Promise<Buffer> {
    const keyring = this.#keyring;
    // A question to the user would come out of nowhere.
    if (!(await keyring.available())) throw new Error("The system's keyring is not available");
    let kept = await keyring.read();
    if (kept === undefined) {
      await keyring.write(randomBytes(KEY_LENGTH).toString("base64"));
      // What is encrypted from now on depends on it: only a key that can be read again will do.
      kept = await keyring.read();
    }
    const key = Buffer.from(kept ?? "", "base64");
    if (key.length !== KEY_LENGTH) throw new Error("The system's keyring has no key of the application");
    return key;
  }
}
