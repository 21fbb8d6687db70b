/*
 * Keeps an ECDSA P-256 key pair for a scope in a JSON file under one root folder and hands it out
 * as a frozen identity with a sign function. Loading takes the installation id first, then reads
 * the scope's file, creating it when it is missing and checking it against both ids when it is
 * there. Loads and quarantines share one serial queue, so a check and the write that follows it
 * are not interleaved. Failures surface as fixed error codes instead of the underlying messages.
 */
import { createPrivateKey, createPublicKey, generateKeyPairSync, sign, type KeyObject } from "node:crypto";
import { chmod, mkdir, readFile } from "node:fs/promises";
import path from "node:path";
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import { boundedString } from "@corvane/client-sdk/validation/schemas.ts";
import * as z from "zod/mini";
import { isDamagedMachineIdentity } from "../../main/runtimeIdentity/errors.ts";
import type { MachineIdentity, MachineIdentityStore } from "../../main/runtimeIdentity/ports.ts";
import type { RuntimeIdentityScope } from "../../main/runtimeIdentity/scope.ts";
import { createSerialQueue } from "../../shared/async/serialQueue.ts";
import { writeFileAtomically } from "../files/atomicWrite.ts";
import { sha256Bytes } from "../files/digests.ts";
import { isMissing } from "../files/readText.ts";
import { moveAside } from "./moveAside.ts";
import { runtimeIdentityScopeKey } from "./scopeKey.ts";

export interface InstallationSource {
  loadOrCreateInstallationId(): Promise<string>;
  quarantineInstallation?(): Promise<void>;
}

interface KeyBinding {
  readonly machineInstallationId: string;
  readonly scopeKey: string;
}

const keyFileSchema = z.lazy(() =>
  z.strictObject({
    schemaVersion: z.literal(1),
    machineInstallationId: z.string(),
    scopeKey: z.string(),
    privateKey: z.string(),
    publicKey: z.string(),
  }),
);

/**
 * An RSA key has no named curve, so it gives false here instead of throwing.
 */
export const isP256 = (key: KeyObject): boolean => key.asymmetricKeyDetails?.namedCurve === "prime256v1";

export const requireSigningPayload = (payload: string): string =>
  parse(boundedString(64_000, 1), payload, "RUNTIME_IDENTITY_SIGNING_PAYLOAD_INVALID");

/**
 * The bytes are wiped as soon as the callback returns or throws, so the callback must finish its
 * work synchronously. One that returned a promise would later read zeros.
 */
export function zeroAfter<Result>(bytes: Buffer, use: (bytes: Buffer) => Result): Result {
  try {
    return use(bytes);
  } finally {
    bytes.fill(0);
  }
}

const exportPublicKey = (privateKey: KeyObject) =>
  createPublicKey(privateKey).export({ type: "spki", format: "der" });

function writeFailed(): never {
  throw new Error("RUNTIME_IDENTITY_APPLICATION_KEY_WRITE_FAILED");
}

function importKeyFile(content: string, binding: KeyBinding): KeyObject {
  try {
    const stored = keyFileSchema.parse(JSON.parse(content));
    const privateKey = zeroAfter(Buffer.from(stored.privateKey, "base64url"), (key) =>
      createPrivateKey({ key, type: "pkcs8", format: "der" }),
    );
    // Both ids tie the file to its place, so a file copied from another installation or scope is
    // refused. The stored public key must equal the one derived from the private key.
    if (
      stored.scopeKey === binding.scopeKey &&
      stored.machineInstallationId === binding.machineInstallationId &&
      isP256(privateKey) &&
      exportPublicKey(privateKey).equals(Buffer.from(stored.publicKey, "base64url"))
    ) {
      return privateKey;
    }
  } catch {
    // A parser's message may quote the key.
  }
  throw new Error("RUNTIME_IDENTITY_APPLICATION_KEY_INVALID");
}

/** One P-256 key per installation and scope, in a private file that only a repair moves aside. */
export class ApplicationRuntimeMachineIdentityStore implements MachineIdentityStore {
  readonly #serialize = createSerialQueue();
  readonly #root: string;
  readonly #installations: InstallationSource;

  constructor(root: string, installations: InstallationSource) {
    this.#root = root;
    this.#installations = installations;
  }

  loadOrCreate(scope: RuntimeIdentityScope): Promise<MachineIdentity> {
    // Without the queue, two first calls for one scope could both find no file and each create a
    // key.
    return this.#serialize(async () => {
      const { machineInstallationId, privateKey } = await this.#loadOrCreateKey(scope);
      const publicKey = exportPublicKey(privateKey);
      return Object.freeze<MachineIdentity>({
        machineInstallationId,
        scopedKeyId: sha256Bytes(publicKey),
        publicKey: publicKey.toString("base64url"),
        keyAlgorithm: "ECDSA_P256_SHA256",
        // Being async turns a refused payload into a rejected promise, not a synchronous throw.
        sign: async (payload) =>
          zeroAfter(Buffer.from(requireSigningPayload(payload)), (bytes) =>
            sign("sha256", bytes, privateKey).toString("base64url"),
          ),
      });
    });
  }

  quarantine(scope: RuntimeIdentityScope): Promise<void> {
    return this.#serialize(async () => {
      // The installation goes first because the key check below uses its id. If the id is
      // replaced, the old key file no longer matches and is moved aside as well.
      await this.#installations.quarantineInstallation?.();
      await this.#loadOrCreateKey(scope).catch((error: unknown) => {
        if (!isDamagedMachineIdentity(error)) throw error;
        return moveAside(this.#fileOf(runtimeIdentityScopeKey(scope))).catch(writeFailed);
      });
    });
  }

  #fileOf(scopeKey: string): string {
    return path.join(this.#root, `${scopeKey}.json`);
  }

  async #loadOrCreateKey(scope: RuntimeIdentityScope) {
    const scopeKey = runtimeIdentityScopeKey(scope);
    const machineInstallationId = await this.#installations.loadOrCreateInstallationId();
    const binding = { machineInstallationId, scopeKey };
    const file = this.#fileOf(scopeKey);
    const content = await readFile(file, "utf8").catch((error: unknown) => {
      // Only a missing file may lead to a new key. Any other read error stops here, so an existing
      // key is not overwritten.
      if (!isMissing(error)) throw new Error("RUNTIME_IDENTITY_APPLICATION_KEY_READ_FAILED");
    });
    const privateKey =
      content === undefined ? await this.#create(file, binding) : importKeyFile(content, binding);
    return { machineInstallationId, privateKey };
  }

  async #create(file: string, binding: KeyBinding): Promise<KeyObject> {
    const { privateKey } = generateKeyPairSync("ec", { namedCurve: "prime256v1" });
    const stored = {
      schemaVersion: 1,
      ...binding,
      privateKey: zeroAfter(privateKey.export({ type: "pkcs8", format: "der" }), (der) =>
        der.toString("base64url"),
      ),
      publicKey: exportPublicKey(privateKey).toString("base64url"),
    };
    try {
      await mkdir(this.#root, { recursive: true, mode: 0o700 });
      // The mode given to mkdir has no effect on a folder that already exists, so the mode is set
      // again.
      await chmod(this.#root, 0o700);
      await writeFileAtomically(file, JSON.stringify(stored));
    } catch {
      writeFailed();
    }
    // Reached only after the write, so no identity is handed out for an unsaved key.
    return privateKey;
  }
}
