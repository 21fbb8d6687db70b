import { nativeMachineIdentities } from "@corvane/client-sdk/hostProgram/manifests.ts";
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import { parseJson } from "@corvane/client-sdk/validation/values.ts";
import { NATIVE_BACKENDS, runtimeNativeMachineKeyReference } from "@corvane/node/machineKeyReference.ts";
import * as z from "zod/mini";
import { systemKeyStore, type KeyStore } from "./keyStores.ts";

const platform = z.enum(["macos", "windows"]);
const common = { schemaVersion: z.literal(1), platform, callerTrust: z.unknown() };
const key = { machineInstallationId: z.string(), scopeKey: z.string() };

const requestSchema = z.discriminatedUnion("operation", [
  z.strictObject({ ...common, operation: z.literal("probe") }),
  z.strictObject({ ...common, ...key, operation: z.literal("loadOrCreate") }),
  z.strictObject({
    ...common,
    ...key,
    operation: z.literal("sign"),
    keyReference: z.string(),
    payload: z.string().check(z.minLength(1), z.maxLength(64_000)),
  }),
]);

/** What comes before the point of a P-256 public key. */
const PUBLIC_KEY_START = Buffer.from("3059301306072a8648ce3d020106082a8648ce3d030107034200", "hex");

/** A positive number, as ASN.1 has it. */
function derInteger(bytes: Buffer): Buffer {
  const start = bytes.findIndex((byte) => byte !== 0);
  const digits = bytes.subarray(start < 0 ? bytes.length - 1 : start);
  const value = (digits[0] ?? 0) < 0x80 ? digits : Buffer.concat([Buffer.of(0), digits]);
  return Buffer.concat([Buffer.of(2, value.length), value]);
}

function derSignature(signature: Buffer): Buffer {
  const half = signature.length / 2;
  const numbers = [signature.subarray(0, half), signature.subarray(half)].map(derInteger);
  const body = Buffer.concat(numbers);
  return Buffer.concat([Buffer.of(0x30, body.length), body]);
}

/** Only the signed application that has started this program may use its keys. */
async function requireCaller(store: KeyStore, callerTrust: unknown, system: "macos" | "windows") {
  const invalid = "RUNTIME_IDENTITY_NATIVE_CALLER_DENIED";
  const { darwin, win32 } = nativeMachineIdentities;
  const trust =
    system === "macos"
      ? parse(darwin.shape.callerTrust, callerTrust, invalid)
      : parse(win32.shape.callerTrust, callerTrust, invalid);
  if (!(await store.isTrusted(process.ppid, trust))) throw new Error(invalid);
}

/** Answers one request about this computer's key in the system's key store. */
export async function answerMachineIdentity(
  input: string,
  findStore: typeof systemKeyStore = systemKeyStore,
): Promise<object> {
  const request = parse(requestSchema, parseJson(input), "RUNTIME_IDENTITY_NATIVE_KEY_REQUEST_INVALID");
  const backend = NATIVE_BACKENDS[request.platform];
  const store = findStore(request.platform);
  const run = async (order: Parameters<KeyStore["run"]>[0]) => {
    if (!store) throw new Error("RUNTIME_IDENTITY_NATIVE_KEY_BRIDGE_UNAVAILABLE");
    await requireCaller(store, request.callerTrust, request.platform);
    return store.run(order);
  };
  if (request.operation === "probe") {
    const available =
      store !== undefined &&
      (await run({ operation: "probe", keyReference: "", payload: "" }).then(
        () => true,
        () => false,
      ));
    return {
      schemaVersion: 1,
      platform: request.platform,
      backend,
      available,
      persistent: available,
      privateKeyExportable: !available,
    };
  }
  const { machineInstallationId, scopeKey } = request;
  const keyReference = runtimeNativeMachineKeyReference(backend, machineInstallationId, scopeKey);
  if (request.operation === "loadOrCreate") {
    const point = await run({ operation: "loadOrCreate", keyReference, payload: "" });
    const publicKey = Buffer.concat([PUBLIC_KEY_START, point]).toString("base64url");
    return {
      schemaVersion: 1,
      backend,
      scopeKey,
      keyAlgorithm: "ECDSA_P256_SHA256",
      keyReference,
      publicKey,
    };
  }
  if (request.keyReference !== keyReference) throw new Error("RUNTIME_IDENTITY_NATIVE_KEY_BINDING_INVALID");
  const payload = Buffer.from(request.payload).toString("base64");
  const signature = await run({ operation: "sign", keyReference, payload });
  const der = store?.signatureFormat === "der" ? signature : derSignature(signature);
  return { schemaVersion: 1, signature: der.toString("base64url") };
}
