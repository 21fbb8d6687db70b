/*
 * Sends JSON requests to the machine identity command, with a key store in memory in place of the
 * system's. One store trusts its caller and goes through probing, creating a key and signing with
 * it; the other refuses. The public key and the signatures are checked with Node's own crypto, so
 * both have to arrive in standard encodings.
 */
import { createPublicKey, generateKeyPairSync, randomUUID, sign, verify } from "node:crypto";
import { expect, test } from "vitest";
import { answerMachineIdentity } from "./command.ts";
import type { KeyStore } from "./keyStores.ts";

const callerTrust = {
  kind: "WINDOWS_PUBLISHER_SHA256",
  publisherCertificateSha256: "a".repeat(64),
  parentExecutableName: "Corvane.exe",
};
const common = { schemaVersion: 1, platform: "windows", callerTrust };
const key = { machineInstallationId: randomUUID(), scopeKey: "b".repeat(64) };

/** Answers as CNG does. */
function testStore(isCallerTrusted = true): KeyStore {
  const { publicKey, privateKey } = generateKeyPairSync("ec", { namedCurve: "P-256" });
  return {
    signatureFormat: "ieee-p1363",
    // Trusts the parent process alone, so asking about another process ID fails as well.
    isTrusted: async (pid) => isCallerTrusted && pid === process.ppid,
    // Signatures are two 32-byte numbers side by side. The public key is the bare point, the last
    // 65 bytes of the DER form: one byte for the format and 32 for each coordinate.
    run: async ({ operation, payload }) =>
      operation === "sign"
        ? sign("sha256", Buffer.from(payload, "base64"), { key: privateKey, dsaEncoding: "ieee-p1363" })
        : publicKey.export({ type: "spki", format: "der" }).subarray(-65),
  };
}

test("a key of the system's store signs for the application that the manifest names", async () => {
  const store = testStore();
  const ask = (request: object, used: KeyStore | undefined = store) =>
    answerMachineIdentity(JSON.stringify({ ...common, ...request }), () => used) as Promise<never>;
  expect(await ask({ operation: "probe" })).toMatchObject({ available: true, privateKeyExportable: false });
  const descriptor: Readonly<Record<"publicKey" | "keyReference", string>> = await ask({
    ...key,
    operation: "loadOrCreate",
  });
  const publicKey = createPublicKey({
    key: Buffer.from(descriptor.publicKey, "base64url"),
    type: "spki",
    format: "der",
  });
  const { keyReference } = descriptor;
  // Numbers in signatures are shorter now and then.
  for (let at = 0; at < 600; at += 1) {
    // The accent takes two bytes in UTF-8, so a payload signed in another encoding would not
    // verify.
    const payload = `é ${at}`;
    const { signature } = await ask({ ...key, operation: "sign", keyReference, payload });
    // Without a `dsaEncoding`, Node expects DER, which drops leading zero bytes. A number has one
    // about once in 256 times, so 600 rounds usually meet several.
    expect(verify("sha256", Buffer.from(payload), publicKey, Buffer.from(signature, "base64url"))).toBe(true);
  }
  await expect(
    ask({ ...key, operation: "sign", keyReference: `${keyReference}0`, payload: "x" }),
  ).rejects.toThrow("KEY_BINDING_INVALID");
  const denied = testStore(false);
  // A probe answers a refused caller, while a request for the key rejects.
  expect(await ask({ operation: "probe" }, denied)).toMatchObject({ available: false });
  await expect(ask({ ...key, operation: "loadOrCreate" }, denied)).rejects.toThrow("CALLER_DENIED");
});
