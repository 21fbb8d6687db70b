import { openSealedText, readOrCreateSealingKey, sealText } from "./sealing.ts";

const FORMAT = Buffer.from("CVNDS1");
const AAD = Buffer.from("corvane.desktop.desensitization.storage.1");

/** Callers decide by this code alone; what went wrong is nobody's business. */
function unavailable(): never {
  throw new Error("DESENSITIZATION_LOCAL_STORAGE_UNAVAILABLE");
}

/** Seals texts that neither another program nor a copy of their files may give away. */
export class ApplicationDesensitizationSecureStorage {
  readonly #key: Buffer | undefined;

  private constructor(key: Buffer | undefined) {
    this.#key = key;
  }

  /** Never fails; without a usable key, the storage is unavailable. */
  static async open(root: string): Promise<ApplicationDesensitizationSecureStorage> {
    return new ApplicationDesensitizationSecureStorage(
      await readOrCreateSealingKey(root).catch(() => undefined),
    );
  }

  isAvailable(): boolean {
    return this.#key !== undefined;
  }

  encrypt(text: string): Buffer {
    return sealText(this.#key ?? unavailable(), FORMAT, AAD, text);
  }

  decrypt(sealed: Uint8Array): string {
    const key = this.#key ?? unavailable();
    try {
      return openSealedText(key, FORMAT, AAD, Buffer.from(sealed.buffer, sealed.byteOffset, sealed.length));
    } catch {
      return unavailable();
    }
  }
}
