/*
 * Tests the registration store and both machine key stores on temporary folders, with a scripted
 * port in place of the native command. The setup saves one registration and lets the same store
 * supply the installation id for the file-based keys. The cases damage files on disk or alter one
 * answer at a time, then check the error code and what is left behind.
 */
import { createPublicKey, generateKeyPairSync, hash, randomUUID, sign, verify } from "node:crypto";
import { globSync, readFileSync, writeFileSync } from "node:fs";
import { expect, test, vi } from "vitest";
import { expectMode } from "../testing/fileMode.ts";
import { RuntimeRegistrationSecret } from "../../main/runtimeIdentity/secrets.ts";
import { temporaryFolder } from "../testing/temporaryFolder.ts";
import { RuntimeIdentitySecureStore } from "./identityStore.ts";
import { ApplicationRuntimeMachineIdentityStore } from "./machineKeys.ts";
import { VerifiedCliRuntimeMachineIdentityBridge } from "./nativeKeyBridge.ts";
import { NativeRuntimeMachineIdentityStore } from "./nativeKeys.ts";
import { runtimeNativeMachineKeyReference } from "@corvane/node/machineKeyReference.ts";
import { runtimeIdentityScopeKey } from "./scopeKey.ts";

const ID = randomUUID();
const scope = { tenantId: randomUUID(), workspaceId: randomUUID(), actorId: randomUUID() };
/**
 * One value serves for four ids here, and later also as a foreign actor id and a foreign
 * installation id.
 */
const ids = { logicalRuntimeId: ID, registrationId: ID, machineIdentityId: ID, processBootId: ID };
const summary = {
  ...scope,
  ...ids,
  credentialGeneration: 1,
  readiness: "READY",
  registeredAt: "2026-05-04T08:00:00Z",
};
const credential = "c".repeat(43);
const registration = new RuntimeRegistrationSecret(summary, credential);
const newKeyPair = () => generateKeyPairSync("ec", { namedCurve: "prime256v1" });

async function setUp() {
  const root = await temporaryFolder();
  const onDiagnostic = vi.fn();
  const store = new RuntimeIdentitySecureStore(root, "macos", onDiagnostic);
  await store.save(scope, registration);
  // The file name is rebuilt by hand, so a change to the label, the order of the ids or the
  // separator in the digest makes these tests fail. Such a change would leave existing files
  // unfound.
  const lines = [
    "runtime-identity-scope-v2",
    scope.tenantId,
    scope.workspaceId,
    "HUMAN_MEMBER",
    scope.actorId,
  ];
  const file = `${root}/registrations-local/${hash("sha256", lines.join("\n"))}.json`;
  return {
    root,
    store,
    file,
    onDiagnostic,
    keys: new ApplicationRuntimeMachineIdentityStore(`${root}/keys`, store),
  };
}

test("a registration is kept in a private file of its scope, and a healthy one is never quarantined", async () => {
  const { store, file } = await setUp();
  const stored = readFileSync(file, "utf8");
  expect(stored).toBe(JSON.stringify({ version: 1, ...summary, credential }));
  expectMode(file, 0o600);
  // A byte order mark in front of the JSON does not count as damage.
  writeFileSync(file, `\ufeff${stored}`);
  expect((await store.load(scope))?.useCredential(String)).toBe(credential);
  expect(await store.list()).toEqual([{ scope, registration }]);
  await expect(store.quarantine(scope)).rejects.toThrow("RUNTIME_IDENTITY_REPAIR_NOT_REQUIRED");
  // The registration names its own actor, so saving it under another actor's scope is refused.
  await expect(store.save({ ...scope, actorId: ID }, registration)).rejects.toThrow(
    "RUNTIME_REGISTRATION_SCOPE_MISMATCH",
  );
});

test.each([
  ["empty", Buffer.alloc(0)],
  ["nul", Buffer.alloc(8)],
  ["encoding", Buffer.from([0x22, 0xff, 0x22])],
  ["json", Buffer.from(`{"credential":"${credential}`)],
  ["schema", Buffer.from(JSON.stringify({ version: 1, ...summary, credential, extra: 1 }))],
])("damage of the kind %s is reported without content and can be moved aside", async (kind, bytes) => {
  const { store, file, onDiagnostic } = await setUp();
  // The byte 0xff cannot occur in UTF-8, and the JSON case breaks off right after the credential,
  // where a parser's message could quote it. The last case is sound except for one extra field.
  writeFileSync(file, bytes);
  await expect(store.load(scope)).rejects.toThrow(/_INVALID$/);
  expect(onDiagnostic.mock.calls).toMatchObject([[{ storage: "registration", kind }]]);
  expect(JSON.stringify(onDiagnostic.mock.calls)).not.toContain(credential);
  await store.quarantine(scope);
  // The moved file must be invisible to both ways of reading: loading finds nothing, and listing
  // does not pick up the renamed file.
  expect([await store.load(scope), await store.list()]).toEqual([null, []]);
});

test("each scope gets one lasting key, whose signatures verify", async () => {
  const { keys } = await setUp();
  // The same scope is asked for twice at once, while no key file exists yet. Both calls must end
  // with one key.
  const [first, again, other] = await Promise.all(
    [scope, scope, { ...scope, actorId: ID }].map((each) => keys.loadOrCreate(each)),
  );
  expect(again!.publicKey).toBe(first!.publicKey);
  expect(other!.machineInstallationId).toBe(first!.machineInstallationId);
  expect(other!.publicKey).not.toBe(first!.publicKey);
  const key = createPublicKey({
    key: Buffer.from(first!.publicKey, "base64url"),
    type: "spki",
    format: "der",
  });
  // The character takes two bytes in UTF-8, so this also fixes the encoding that is signed. The
  // signature comes from the second identity and is checked with the key of the first.
  expect(verify("sha256", Buffer.from("é"), key, Buffer.from(await again!.sign("é"), "base64url"))).toBe(
    true,
  );
  await expect(first!.sign("")).rejects.toThrow("RUNTIME_IDENTITY_SIGNING_PAYLOAD_INVALID");
});

test.each([
  { extra: 1 },
  { machineInstallationId: ID },
  { privateKey: "AAAA" },
  { publicKey: newKeyPair().publicKey.export({ type: "spki", format: "der" }).toString("base64url") },
])("changed key file %# is refused and left in place", async (change) => {
  // Each change meets a different check: the strict schema, the installation binding, the import
  // of three zero bytes as a private key, and the comparison with a sound public key from another
  // pair.
  const { keys, root } = await setUp();
  await keys.loadOrCreate(scope);
  const file = globSync(`${root}/keys/*.json`)[0]!;
  const changed = JSON.stringify({ ...JSON.parse(readFileSync(file, "utf8")), ...change });
  writeFileSync(file, changed);
  await expect(keys.loadOrCreate(scope)).rejects.toThrow("RUNTIME_IDENTITY_APPLICATION_KEY_INVALID");
  // A refused load must leave the bytes as they were, because moving the file aside is left to
  // quarantine.
  expect(readFileSync(file, "utf8")).toBe(changed);
});

test("a native key must be non-exportable, belong to the scope and have made the signature", async () => {
  const { publicKey, privateKey } = newKeyPair();
  const [backend, scopeKey] = ["MACOS_SECKEY", runtimeIdentityScopeKey(scope)];
  // Runs the whole path from probe to signature with sound answers, apart from the one that a case
  // replaces.
  const signWith = async ({ privateKeyExportable = false, installationId = ID, signer = privateKey }) => {
    const responses = {
      probe: { platform: "macos", backend, available: true, persistent: true, privateKeyExportable },
      loadOrCreate: {
        backend,
        scopeKey,
        keyAlgorithm: "ECDSA_P256_SHA256",
        keyReference: runtimeNativeMachineKeyReference(backend, installationId, scopeKey),
        publicKey: publicKey.export({ type: "spki", format: "der" }).toString("base64url"),
      },
      sign: { signature: sign("sha256", Buffer.from("payload"), signer).toString("base64url") },
    };
    const bridge = new VerifiedCliRuntimeMachineIdentityBridge({
      executeNativeMachineIdentity: async ({ operation }) => ({ schemaVersion: 1, ...responses[operation] }),
    });
    // The installation id is supplied in capitals, while the bridge's key reference is built from
    // its lower-case form. The successful case therefore shows that letter case does not break the
    // match.
    const store = new NativeRuntimeMachineIdentityStore(
      "macos",
      { loadOrCreateInstallationId: async () => ID.toUpperCase() },
      bridge,
    );
    return (await store.loadOrCreate(scope)).sign("payload");
  };
  expect(
    verify("sha256", Buffer.from("payload"), publicKey, Buffer.from(await signWith({}), "base64url")),
  ).toBe(true);
  // The bridge already turns an exportable key into an unavailable capability, so the store's own
  // protection error is not the one seen.
  await expect(signWith({ privateKeyExportable: true })).rejects.toThrow("NATIVE_KEY_BRIDGE_UNAVAILABLE");
  await expect(signWith({ installationId: randomUUID() })).rejects.toThrow("NATIVE_KEY_INVALID");
  // This signature is well formed and covers the right payload, but another key made it, so it
  // fails at verification.
  await expect(signWith({ signer: newKeyPair().privateKey })).rejects.toThrow("NATIVE_SIGNATURE_INVALID");
});
