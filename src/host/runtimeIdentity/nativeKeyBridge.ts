/*
 * Defines the messages exchanged with a native key store and two bridges that speak them. One
 * bridge forwards requests to a command port and validates the untyped answers; the other reports
 * no capability and rejects key operations. A caller probes first, then loads or creates a key,
 * then signs with the key reference it was given. A failed or unsuitable probe becomes an
 * unavailable capability, while a malformed key or signature answer is an error.
 */
import { parse, tryParse } from "@corvane/client-sdk/validation/parse.ts";
import { NATIVE_BACKENDS } from "@corvane/node/machineKeyReference.ts";
import * as z from "zod/mini";
import type { SupportedPlatform } from "./platform.ts";

/**
 * The literals depend on the platform asked about, so an answer for the other platform, or with
 * its backend, does not validate.
 */
export const capabilitySchema = (platform: SupportedPlatform) =>
  z.strictObject({
    schemaVersion: z.literal(1),
    platform: z.literal(platform),
    backend: z.literal(NATIVE_BACKENDS[platform]),
    available: z.boolean(),
    persistent: z.boolean(),
    privateKeyExportable: z.boolean(),
  });
export type NativeKeyCapability = z.infer<ReturnType<typeof capabilitySchema>>;

/**
 * Checks the shape alone. Whether the key belongs to the requested scope, and whether the public
 * key can be used, is left to the store.
 */
export const descriptorSchema = z.lazy(() =>
  z.strictObject({
    schemaVersion: z.literal(1),
    backend: z.enum(NATIVE_BACKENDS),
    scopeKey: z.string(),
    keyAlgorithm: z.literal("ECDSA_P256_SHA256"),
    keyReference: z.string(),
    publicKey: z.string(),
  }),
);
export type NativeKeyDescriptor = z.infer<typeof descriptorSchema>;

/** Base64url of so many bytes, in the one spelling that encoding them again gives. */
export const canonicalBase64Url = (minBytes: number, maxBytes: number) =>
  z.string().check(
    z.refine((text) => {
      // Node's decoder skips characters it doesn't know and accepts padding, so the text is
      // encoded again and compared. For example, "AA==" decodes to one zero byte, which encodes as
      // "AA", so the padded form is refused.
      const bytes = Buffer.from(text, "base64url");
      return bytes.length >= minBytes && bytes.length <= maxBytes && bytes.toString("base64url") === text;
    }),
  );

const signatureSchema = z.lazy(() =>
  z.strictObject({ schemaVersion: z.literal(1), signature: canonicalBase64Url(48, 513) }),
);

export interface NativeKeyRequest {
  readonly platform: SupportedPlatform;
  readonly machineInstallationId: string;
  readonly scopeKey: string;
}

export interface NativeSignRequest extends NativeKeyRequest {
  readonly keyReference: string;
  readonly payload: string;
}

/** Creates, finds and uses keys in the operating system's key store. */
export interface RuntimeNativeMachineIdentityBridge {
  probe(platform: SupportedPlatform): Promise<NativeKeyCapability>;
  loadOrCreate(request: NativeKeyRequest): Promise<NativeKeyDescriptor>;
  sign(request: NativeSignRequest): Promise<string>;
}

/**
 * Each of the three flags has its refusing value, so a caller that checks just one of them still
 * turns the key store down.
 */
const unavailableCapability = (platform: SupportedPlatform): NativeKeyCapability => ({
  schemaVersion: 1,
  platform,
  backend: NATIVE_BACKENDS[platform],
  available: false,
  persistent: false,
  privateKeyExportable: true,
});

/** Refuses every key operation; there is deliberately no fallback to an exportable key. */
export class UnavailableRuntimeNativeMachineIdentityBridge implements RuntimeNativeMachineIdentityBridge {
  probe(platform: SupportedPlatform): Promise<NativeKeyCapability> {
    return Promise.resolve(unavailableCapability(platform));
  }

  loadOrCreate(): Promise<never> {
    return Promise.reject(new Error("RUNTIME_IDENTITY_NATIVE_KEY_BRIDGE_UNAVAILABLE"));
  }

  sign(): Promise<never> {
    return this.loadOrCreate();
  }
}

export interface NativeMachineIdentityPort {
  executeNativeMachineIdentity(request: {
    readonly schemaVersion: 1;
    readonly operation: "probe" | "loadOrCreate" | "sign";
    readonly platform: SupportedPlatform;
  }): Promise<unknown>;
}

const RESPONSE_INVALID = "RUNTIME_IDENTITY_NATIVE_KEY_RESPONSE_INVALID";

/** Forwards to the machine-identity command of the local host program. */
export class VerifiedCliRuntimeMachineIdentityBridge implements RuntimeNativeMachineIdentityBridge {
  readonly #cli: NativeMachineIdentityPort;

  constructor(cli: NativeMachineIdentityPort) {
    this.#cli = cli;
  }

  async probe(platform: SupportedPlatform): Promise<NativeKeyCapability> {
    // A rejected command becomes undefined, which cannot match the schema, so it ends as
    // unavailable like a malformed answer.
    const response = await this.#execute("probe", { platform }).catch(() => undefined);
    const capability = tryParse(capabilitySchema(platform), response);
    // A store that is available and persistent but has exportable keys fails the last condition
    // and is reported as unavailable.
    const isUsable = capability?.available && capability.persistent && !capability.privateKeyExportable;
    return isUsable ? capability : unavailableCapability(platform);
  }

  async loadOrCreate(request: NativeKeyRequest): Promise<NativeKeyDescriptor> {
    return parse(descriptorSchema, await this.#execute("loadOrCreate", request), RESPONSE_INVALID);
  }

  async sign(request: NativeSignRequest): Promise<string> {
    return parse(signatureSchema, await this.#execute("sign", request), RESPONSE_INVALID).signature;
  }

  /**
   * The parameter type names just the platform, but the whole object is spread, so the scope key,
   * key reference and payload travel along when the caller passes them.
   */
  #execute(operation: "probe" | "loadOrCreate" | "sign", fields: Pick<NativeKeyRequest, "platform">) {
    return this.#cli.executeNativeMachineIdentity({ schemaVersion: 1, operation, ...fields });
  }
}
