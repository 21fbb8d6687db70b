/*
 * Keeps one credential for each scope in a file of its own under a common root. Saving validates
 * the credential, wraps it with a version and its scope, seals that and writes it as base64;
 * loading undoes these steps in reverse and checks the result at each of them. The subclasses
 * differ only in the validator they pass in.
 */
import { lstat, readFile, rm } from "node:fs/promises";
import path from "node:path";
import {
  validFeishuAssistantCredential,
  validCredential,
  validWeixinCredential,
  type FeishuCredential,
  type WeComCredential,
  type WeixinCredential,
} from "@corvane/assistant-runtime/channels/credentials.ts";
import { isRecord, parseJson } from "@corvane/client-sdk/validation/values.ts";
import { writeFileAtomically } from "../files/atomicWrite.ts";
import { isMissing } from "../files/readText.ts";
import {
  isSealed,
  openSealedText,
  readOrCreateSealingKey,
  readSealingKey,
  sealText,
} from "../files/sealing.ts";

const FORMAT = Buffer.from("CVNAC1");
const LABEL = "corvane.desktop.assistant-channel.credential.1";

const unavailable = () => new Error("WECOM_ASSISTANT_SECURE_STORAGE_UNAVAILABLE");
const invalid = () => new Error("WECOM_ASSISTANT_CREDENTIAL_INVALID");
const context = (scope: string) => Buffer.from(LABEL + scope);

async function statusOf(file: string) {
  try {
    return await lstat(file);
  } catch (failure) {
    // Only a missing entry counts as absent. Another failure, such as a denied permission, must
    // not look like "no credential saved".
    if (isMissing(failure)) return undefined;
    throw failure;
  }
}

/** The bots' credentials, sealed; one file for each owner. */
export class ApplicationAssistantCredentialStore<Credential> {
  readonly #root: string;
  readonly #isValid: (value: unknown) => value is Credential;

  constructor(root: string, isValid: (value: unknown) => value is Credential) {
    this.#root = root;
    this.#isValid = isValid;
  }

  #fileOf(scope: string): string {
    // The scope becomes a file name, so exactly 64 lowercase hex digits are let through, and no
    // separator or dot can lead out of the root.
    if (!/^[0-9a-f]{64}$/.test(scope)) throw new Error("WECOM_ASSISTANT_CREDENTIAL_SCOPE_INVALID");
    return path.join(this.#root, `${scope}.credential`);
  }

  async load(scope: string): Promise<Credential | undefined> {
    const file = this.#fileOf(scope);
    const root = await statusOf(this.#root);
    // No root yet means nothing was saved. lstat doesn't follow links, so a link in place of the
    // folder is refused.
    if (root && !root.isDirectory()) throw unavailable();
    const status = root && (await statusOf(file));
    if (!status) return undefined;
    if (!status.isFile()) throw unavailable();
    const bytes = Buffer.from(await readFile(file, "utf8"), "base64");
    if (!isSealed(bytes, FORMAT)) throw invalid();
    // Loading never creates a key, since a new one couldn't open what an earlier one has sealed.
    const key = await readSealingKey(this.#root).catch(() => undefined);
    if (!key) throw unavailable();
    let text: string;
    try {
      text = openSealedText(key, FORMAT, context(scope), bytes);
    } catch {
      throw invalid();
    }
    const record = parseJson(text);
    // The scope is stored inside as well, so a file renamed to another owner's scope isn't
    // accepted as theirs.
    if (!isRecord(record) || record["version"] !== 1 || record["scope"] !== scope) throw invalid();
    const { credential } = record;
    if (!this.#isValid(credential)) throw invalid();
    return credential;
  }

  async save(scope: string, credential: Credential): Promise<void> {
    const file = this.#fileOf(scope);
    // Checked before the key is asked for, so a refused credential leaves neither a key nor a file
    // behind.
    if (!this.#isValid(credential)) throw new Error("ASSISTANT_CREDENTIAL_INVALID");
    const key = await readOrCreateSealingKey(this.#root).catch(() => {
      throw unavailable();
    });
    const sealed = sealText(key, FORMAT, context(scope), JSON.stringify({ version: 1, scope, credential }));
    await writeFileAtomically(file, sealed.toString("base64"));
  }

  async remove(scope: string): Promise<void> {
    // With force, removing a credential that was never saved succeeds.
    await rm(this.#fileOf(scope), { force: true });
  }
}

export class ApplicationWeComAssistantCredentialStore extends ApplicationAssistantCredentialStore<WeComCredential> {
  constructor(root: string) {
    super(root, validCredential);
  }
}

export class ApplicationWeixinAssistantCredentialStore extends ApplicationAssistantCredentialStore<WeixinCredential> {
  constructor(root: string) {
    super(root, validWeixinCredential);
  }
}

export class ApplicationFeishuAssistantCredentialStore extends ApplicationAssistantCredentialStore<FeishuCredential> {
  constructor(root: string) {
    super(root, validFeishuAssistantCredential);
  }
}
