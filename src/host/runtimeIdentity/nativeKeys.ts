/*
 * Builds a machine identity on a key that stays behind the bridge, so this process handles just
 * the public key and signatures. Loading checks the platform and the probed capability before it
 * asks for the installation id, then checks that the returned descriptor belongs to this scope and
 * installation. The identity's sign function sends the same request fields with the payload and
 * verifies the result against the public key imported at load time.
 */
import { createPublicKey, verify, type KeyObject } from "node:crypto";
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import { uuid } from "@corvane/client-sdk/validation/schemas.ts";
import { runtimeNativeMachineKeyReference } from "@corvane/node/machineKeyReference.ts";
import type { MachineIdentity, MachineIdentityStore } from "../../main/runtimeIdentity/ports.ts";
import type { RuntimeIdentityScope } from "../../main/runtimeIdentity/scope.ts";
import { sha256Bytes } from "../files/digests.ts";
import { isP256, requireSigningPayload, zeroAfter, type InstallationSource } from "./machineKeys.ts";
import {
  canonicalBase64Url,
  capabilitySchema,
  descriptorSchema,
  type NativeSignRequest,
  type RuntimeNativeMachineIdentityBridge,
} from "./nativeKeyBridge.ts";
import { requireSupportedPlatform } from "./platform.ts";
import { runtimeIdentityScopeKey } from "./scopeKey.ts";

const KEY_INVALID = "RUNTIME_IDENTITY_NATIVE_KEY_INVALID";
const SIGNATURE_INVALID = "RUNTIME_IDENTITY_NATIVE_SIGNATURE_INVALID";

/**
 * Exporting the key again must give the same bytes. The key id is a hash of these bytes, so a
 * second accepted encoding of one key would give it a second id.
 */
function importPublicKey(der: Buffer): KeyObject {
  try {
    const key = createPublicKey({ key: der, type: "spki", format: "der" });
    if (isP256(key) && key.export({ type: "spki", format: "der" }).equals(der)) return key;
  } catch {
    // Reported below, like any other unusable key.
  }
  throw new Error(KEY_INVALID);
}

/** Keeps each scope's key non-exportable in the operating system's key store. */
export class NativeRuntimeMachineIdentityStore implements MachineIdentityStore {
  readonly #platform: string;
  readonly #installations: InstallationSource;
  readonly #bridge: RuntimeNativeMachineIdentityBridge;

  constructor(
    platform: string,
    installations: InstallationSource,
    bridge: RuntimeNativeMachineIdentityBridge,
  ) {
    this.#platform = platform;
    this.#installations = installations;
    this.#bridge = bridge;
  }

  async loadOrCreate(scope: RuntimeIdentityScope): Promise<MachineIdentity> {
    const scopeKey = runtimeIdentityScopeKey(scope);
    // Runs before the installation id is loaded, so an unsupported platform does not cause one to
    // be created.
    const platform = requireSupportedPlatform(this.#platform);
    const { backend, available, persistent, privateKeyExportable } = parse(
      capabilitySchema(platform),
      await this.#bridge.probe(platform),
      "RUNTIME_IDENTITY_NATIVE_CAPABILITY_INVALID",
    );
    if (!available) throw new Error("RUNTIME_IDENTITY_NATIVE_KEY_BRIDGE_UNAVAILABLE");
    if (!persistent || privateKeyExportable)
      throw new Error("RUNTIME_IDENTITY_NATIVE_KEY_PROTECTION_INVALID");
    const machineInstallationId = parse(
      uuid,
      await this.#installations.loadOrCreateInstallationId(),
      "RUNTIME_IDENTITY_INSTALLATION_STATE_INVALID",
    );
    // Worked out here from the backend, installation and scope, then compared with the descriptor,
    // so a key made for another installation is refused even when its scope key matches.
    const keyReference = runtimeNativeMachineKeyReference(backend, machineInstallationId, scopeKey);
    const request = { platform, machineInstallationId, scopeKey };
    const descriptor = parse(descriptorSchema, await this.#bridge.loadOrCreate(request), KEY_INVALID);
    if (
      descriptor.backend !== backend ||
      descriptor.scopeKey !== scopeKey ||
      descriptor.keyReference !== keyReference
    ) {
      throw new Error(KEY_INVALID);
    }
    const der = Buffer.from(
      parse(canonicalBase64Url(32, 2048), descriptor.publicKey, KEY_INVALID),
      "base64url",
    );
    const publicKey = importPublicKey(der);
    return Object.freeze<MachineIdentity>({
      machineInstallationId,
      scopedKeyId: sha256Bytes(der),
      publicKey: descriptor.publicKey,
      keyAlgorithm: descriptor.keyAlgorithm,
      // Reuses the request that loaded the key and adds the reference, so signing addresses the
      // same key.
      sign: (payload) => this.#signAndVerify({ ...request, keyReference, payload }, publicKey),
    });
  }

  /** A signature made with any other key than the scope's never leaves the store. */
  async #signAndVerify(request: NativeSignRequest, publicKey: KeyObject): Promise<string> {
    // An empty or overlong payload is refused before the bridge is called.
    requireSigningPayload(request.payload);
    // The bridge's own error, including one about a malformed answer, is replaced by a single
    // code.
    const response = await this.#bridge.sign(request).catch(() => {
      throw new Error("RUNTIME_IDENTITY_NATIVE_SIGN_FAILED");
    });
    const signature = parse(canonicalBase64Url(48, 512), response, SIGNATURE_INVALID);
    // The check is synchronous, so both buffers are still intact while it runs and are wiped
    // afterwards. Node expects a DER signature here by default, so a raw pair of numbers would not
    // pass.
    const isValid = zeroAfter(Buffer.from(request.payload), (payload) =>
      zeroAfter(Buffer.from(signature, "base64url"), (bytes) => verify("sha256", payload, publicKey, bytes)),
    );
    if (!isValid) throw new Error(SIGNATURE_INVALID);
    return signature;
  }
}
