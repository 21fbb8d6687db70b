/*
 * Keeps one account name and one sealed password in a JSON file. Reads of the file and whole
 * read-and-write changes pass through one queue, so that no change works from outdated content.
 * Saving and clearing both describe the new content to `#change`, which decides whether to write,
 * delete or leave the file. If the system's secret storage is absent or fails, the password is
 * treated as not remembered, while the account name still works.
 */
import { rm } from "node:fs/promises";
import { isRecord, parseJson } from "@corvane/client-sdk/validation/values.ts";
import type { ShellSecrets } from "../../../platform/desktop-shell/index.ts";
import type { RememberedLoginStore } from "../../main/identity/auth/login/rememberedLogin.ts";
import { createSerialQueue } from "../../shared/async/serialQueue.ts";
import { writeFileAtomically } from "../files/atomicWrite.ts";
import { readTextIfPresent } from "../files/readText.ts";

interface RememberedLogin {
  readonly account?: string | undefined;
  /** Sealed by the system together with its account name, so that no other name can use it. */
  readonly encryptedPassword?: string | undefined;
}

const stringOrUndefined = (value: unknown) => (typeof value === "string" ? value : undefined);

/** The last login at one control plane; the file exists only while there is something to remember. */
export class LocalDesktopRememberedLoginStore implements RememberedLoginStore {
  readonly #file: string;
  readonly #secrets: ShellSecrets | undefined;
  readonly #inOrder = createSerialQueue();

  constructor(file: string, secrets?: ShellSecrets) {
    this.#file = file;
    this.#secrets = secrets;
  }

  /**
   * Tells whether a password could be sealed now, not whether one is stored.
   */
  async passwordAvailable(): Promise<boolean> {
    return (await this.#openSecrets()) !== undefined;
  }

  readAccount(): Promise<string | undefined> {
    return this.#inOrder(async () => (await this.#read()).account);
  }

  async readPassword(username: string): Promise<string | undefined> {
    // Only the file access is queued. Decryption may take long, and a `clear` can go ahead
    // meanwhile, so a caller may receive a password that has just been removed from the file.
    const { encryptedPassword } = await this.#inOrder(() => this.#read());
    if (encryptedPassword === undefined) return undefined;
    try {
      const secrets = await this.#openSecrets();
      const sealed = parseJson((await secrets?.decrypt(Buffer.from(encryptedPassword, "base64"))) ?? "");
      // The sealed name must match exactly: a password sealed for "Ann" is not given out for
      // "ann".
      return isRecord(sealed) && sealed["username"] === username
        ? stringOrUndefined(sealed["password"])
        : undefined;
    } catch {
      // The user can still type it.
      return undefined;
    }
  }

  /**
   * Replaces both parts. A missing or empty password removes the one stored before, even if it
   * belonged to the same account.
   */
  save(username: string, rememberAccount: boolean, password?: string): Promise<void> {
    // Sealing happens inside the queue, so a `clear` called after this `save` also takes effect
    // after it.
    return this.#change(async () => ({
      account: rememberAccount ? username : undefined,
      encryptedPassword: password ? await this.#seal(username, password) : undefined,
    }));
  }

  clear(removeAccount: boolean, removePassword: boolean): Promise<void> {
    return this.#change(({ account, encryptedPassword }) => ({
      account: removeAccount ? undefined : account,
      encryptedPassword: removePassword ? undefined : encryptedPassword,
    }));
  }

  async #openSecrets(): Promise<ShellSecrets | undefined> {
    // Asked anew with each use, because availability can change while the application runs.
    return (await this.#secrets?.available()) ? this.#secrets : undefined;
  }

  async #seal(username: string, password: string): Promise<string | undefined> {
    try {
      const secrets = await this.#openSecrets();
      const sealed = await secrets?.encrypt(JSON.stringify({ username, password }));
      // The sealed bytes become base64 so that they fit into JSON text.
      return sealed && Buffer.from(sealed).toString("base64");
    } catch {
      // A failed encryption costs only the password; `save` goes on and can still store the
      // account.
      return undefined;
    }
  }

  /**
   * Content that is not a record gives an empty login, and a field of the wrong type counts as
   * missing.
   */
  async #read(): Promise<RememberedLogin> {
    const stored = parseJson((await readTextIfPresent(this.#file)) ?? "");
    if (!isRecord(stored)) return {};
    return {
      account: stringOrUndefined(stored["account"]),
      encryptedPassword: stringOrUndefined(stored["encryptedPassword"]),
    };
  }

  /**
   * `next` receives the content as read within the same queued step, so no other change of this
   * store can come between reading and writing.
   */
  #change(next: (old: RememberedLogin) => RememberedLogin | Promise<RememberedLogin>): Promise<void> {
    return this.#inOrder(async () => {
      const old = await this.#read();
      const { account, encryptedPassword } = await next(old);
      if (account === old.account && encryptedPassword === old.encryptedPassword) return;
      // `force` accepts a file that is already gone. In the other branch JSON omits an undefined
      // part, so a name alone is stored as `{"account":"Ann"}`.
      if (account === undefined && encryptedPassword === undefined) await rm(this.#file, { force: true });
      else await writeFileAtomically(this.#file, JSON.stringify({ account, encryptedPassword }));
    });
  }
}
