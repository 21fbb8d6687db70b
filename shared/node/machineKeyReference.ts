import { hash } from "node:crypto";
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import { sha256Hex, uuid } from "@corvane/client-sdk/validation/schemas.ts";

/** The systems' own key stores, which give no private key away. */
export const NATIVE_BACKENDS = { macos: "MACOS_SECKEY", windows: "WINDOWS_CNG" } as const;

/** A key's name in the system's store. It differs for every installation and scope, and reveals neither. */
export function runtimeNativeMachineKeyReference(
  backend: string,
  machineInstallationId: string,
  scopeKey: string,
): string {
  const invalid = "RUNTIME_IDENTITY_NATIVE_KEY_BINDING_INVALID";
  const lines = [
    "runtime-native-machine-key-reference-v2",
    backend,
    parse(uuid, machineInstallationId, invalid).toLowerCase(),
    parse(sha256Hex, scopeKey.toLowerCase(), invalid),
  ];
  return `${backend === NATIVE_BACKENDS.macos ? "seckey" : "cng"}:v2:${hash("sha256", lines.join("\n"))}`;
}
