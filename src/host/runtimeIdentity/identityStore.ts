import { isUtf8 } from "node:buffer";
import { randomUUID } from "node:crypto";
import { readdir, readFile, rm } from "node:fs/promises";
import path from "node:path";
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import { uuid } from "@corvane/client-sdk/validation/schemas.ts";
import { hasOnlyKeys, isRecord, isString } from "@corvane/client-sdk/validation/values.ts";
import * as z from "zod/mini";
import { isDamagedMachineIdentity, isDamagedRegistration } from "../../main/runtimeIdentity/errors.ts";
import type { RegistrationStore } from "../../main/runtimeIdentity/ports.ts";
import { sameScope, validateScope, type RuntimeIdentityScope } from "../../main/runtimeIdentity/scope.ts";
import { RuntimeRegistrationSecret } from "../../main/runtimeIdentity/secrets.ts";
import { createSerialQueue } from "../../shared/async/serialQueue.ts";
import { writeFileAtomically } from "../files/atomicWrite.ts";
import { isMissing } from "../files/readText.ts";
import { moveAside } from "./moveAside.ts";
import { requireSupportedPlatform } from "./platform.ts";
import { scopeDigest } from "./scopeKey.ts";

const INSTALLATION_FILE = "installation.local.json";
const OBSOLETE_ENTRIES = ["installation.bin", "registrations"];
const REGISTRATION_KEYS = [
  "version",
  "tenantId",
  "workspaceId",
  "actorId",
  "logicalRuntimeId",
  "registrationId",
  "machineIdentityId",
  "processBootId",
  "credentialGeneration",
  "readiness",
  "registeredAt",
  "resourceVersion",
  "credential",
];

const installationSchema = z.lazy(() =>
  z.strictObject({ version: z.literal(1), machineInstallationId: uuid }),
);

/** Never holds file content or a parser's message, which may quote the credential. */
export interface StorageDiagnostic {
  readonly storage: "installation" | "registration";
  readonly kind: "read" | "empty" | "nul" | "encoding" | "json" | "schema";
  readonly byteLength?: number;
  readonly utf8Bom?: boolean;
  readonly jsonPosition?: number;
}

function describeDamage(bytes: Buffer, error: unknown): Omit<StorageDiagnostic, "storage"> {
  const position = /at position (\d+)/.exec(String(error))?.[1];
  const textKind = isUtf8(bytes) ? "json" : "encoding";
  return {
    kind: bytes.length === 0 ? "empty" : bytes.includes(0) ? "nul" : textKind,
    byteLength: bytes.length,
    utf8Bom: bytes.toString("hex", 0, 3) === "efbbbf",
    ...(position !== undefined && { jsonPosition: Number(position) }),
  };
}

const parseInstallationId = (stored: unknown): string =>
  parse(installationSchema, stored, "RUNTIME_IDENTITY_INSTALLATION_STATE_INVALID").machineInstallationId;

function parseRegistration(stored: unknown, scope: RuntimeIdentityScope): RuntimeRegistrationSecret {
  if (
    !isRecord(stored) ||
    stored["version"] !== 1 ||
    !isString(stored["credential"]) ||
    !hasOnlyKeys(stored, REGISTRATION_KEYS)
  ) {
    throw new Error("RUNTIME_REGISTRATION_STATE_INVALID");
  }
  if (!sameScope(stored as unknown as RuntimeIdentityScope, scope))
    throw new Error("RUNTIME_REGISTRATION_SCOPE_MISMATCH");
  return new RuntimeRegistrationSecret(stored, stored["credential"]);
}

function writeFailed(): never {
  throw new Error("RUNTIME_IDENTITY_LOCAL_STORAGE_WRITE_FAILED");
}

const writeJson = (file: string, value: object) =>
  writeFileAtomically(file, JSON.stringify(value)).catch(writeFailed);

/** The installation id and one registration per scope, in files that only the user can read. */
export class RuntimeIdentitySecureStore implements RegistrationStore {
  readonly #serialize = createSerialQueue();
  readonly #root: string;
  readonly #registrations: string;
  readonly #platform: string;
  readonly #onDiagnostic: ((diagnostic: StorageDiagnostic) => void) | undefined;

  constructor(root: string, platform: string, onDiagnostic?: (diagnostic: StorageDiagnostic) => void) {
    this.#root = root;
    this.#registrations = path.join(root, "registrations-local");
    this.#platform = platform;
    this.#onDiagnostic = onDiagnostic;
  }

  loadOrCreateInstallationId(): Promise<string> {
    return this.#serialize(async () => {
      requireSupportedPlatform(this.#platform);
      const file = path.join(this.#root, INSTALLATION_FILE);
      let stored = await this.#read(file);
      if (stored === undefined) {
        const created = { version: 1, machineInstallationId: randomUUID() };
        await writeJson(file, created);
        stored = created;
      }
      // Every heartbeat comes here, and looking is far cheaper than removing what isn't there.
      const names = await readdir(this.#root).catch(() => OBSOLETE_ENTRIES);
      await Promise.allSettled(
        OBSOLETE_ENTRIES.filter((name) => names.includes(name)).map((name) =>
          rm(path.join(this.#root, name), { recursive: true, force: true }),
        ),
      );
      return parseInstallationId(stored);
    });
  }

  /** Leaves a sound or missing file alone. */
  quarantineInstallation(): Promise<void> {
    return this.#serialize(async () => {
      const file = path.join(this.#root, INSTALLATION_FILE);
      try {
        const stored = await this.#read(file);
        if (stored !== undefined) parseInstallationId(stored);
      } catch (error) {
        if (!isDamagedMachineIdentity(error)) throw error;
        await moveAside(file).catch(writeFailed);
      }
    });
  }

  load(scope: RuntimeIdentityScope): Promise<RuntimeRegistrationSecret | null> {
    return this.#serialize(async () => {
      const file = this.#fileOf(scope);
      requireSupportedPlatform(this.#platform);
      const stored = await this.#read(file);
      try {
        return stored === undefined ? null : parseRegistration(stored, scope);
      } catch (error) {
        this.#report({ storage: "registration", kind: "schema" });
        throw error;
      }
    });
  }

  save(scope: RuntimeIdentityScope, registration: RuntimeRegistrationSecret): Promise<void> {
    return this.#serialize(() => {
      const file = this.#fileOf(scope);
      requireSupportedPlatform(this.#platform);
      const { summary } = registration;
      if (!sameScope(summary, scope)) throw new Error("RUNTIME_REGISTRATION_SCOPE_MISMATCH");
      return registration.useCredential((credential) =>
        writeJson(file, { version: 1, ...summary, credential }),
      );
    });
  }

  clear(scope: RuntimeIdentityScope): Promise<void> {
    return this.#serialize(() => rm(this.#fileOf(scope), { force: true }));
  }

  /** Moves aside whatever `load` cannot use. A missing file is fine, so that a repair can be retried. */
  quarantine(scope: RuntimeIdentityScope): Promise<void> {
    return this.#serialize(async () => {
      const file = this.#fileOf(scope);
      try {
        const stored = await this.#read(file);
        if (stored === undefined) return;
        parseRegistration(stored, scope);
      } catch (error) {
        if (!isDamagedRegistration(error)) throw error;
        return moveAside(file).catch(writeFailed);
      }
      throw new Error("RUNTIME_IDENTITY_REPAIR_NOT_REQUIRED");
    });
  }

  list(): Promise<readonly { scope: RuntimeIdentityScope; registration: RuntimeRegistrationSecret }[]> {
    return this.#serialize(async () => {
      requireSupportedPlatform(this.#platform);
      const names = await readdir(this.#registrations).catch((error: unknown): string[] => {
        if (isMissing(error)) return [];
        throw new Error("RUNTIME_IDENTITY_LOCAL_STORAGE_READ_FAILED");
      });
      const entries = [];
      for (const name of names.filter((each) => /^[0-9a-f]{64}\.json$/.test(each)).toSorted()) {
        const stored = await this.#read(path.join(this.#registrations, name));
        if (stored === undefined) continue;
        if (!isRecord(stored)) throw new Error("RUNTIME_REGISTRATION_STATE_INVALID");
        const scope = validateScope(stored as unknown as RuntimeIdentityScope);
        entries.push({ scope, registration: parseRegistration(stored, scope) });
      }
      return Object.freeze(entries);
    });
  }

  #fileOf(scope: RuntimeIdentityScope): string {
    return path.join(this.#registrations, `${scopeDigest("runtime-identity-scope-v2", scope)}.json`);
  }

  /** Undefined when the file does not exist. */
  async #read(file: string): Promise<unknown> {
    const storage = file.endsWith(INSTALLATION_FILE) ? "installation" : "registration";
    let bytes: Buffer;
    try {
      bytes = await readFile(file);
    } catch (error) {
      if (isMissing(error)) return undefined;
      this.#report({ storage, kind: "read" });
      throw new Error("RUNTIME_IDENTITY_LOCAL_STORAGE_READ_FAILED");
    }
    try {
      return JSON.parse(new TextDecoder("utf-8", { fatal: true }).decode(bytes));
    } catch (error) {
      this.#report({ storage, ...describeDamage(bytes, error) });
      throw new Error("RUNTIME_IDENTITY_LOCAL_STORAGE_INVALID");
    } finally {
      bytes.fill(0);
    }
  }

  #report(diagnostic: StorageDiagnostic): void {
    try {
      this.#onDiagnostic?.(diagnostic);
    } catch {
      // The store's own failure matters more.
    }
  }
}
