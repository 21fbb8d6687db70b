/*
 * Runs registration, origin assertions and runtime ownership against a started test workspace,
 * mostly through the client or a test desktop. Refusals are matched by error code, and a string
 * given to toThrow needs only to be part of the message. The cases within a test build on each
 * other: later steps use the registrations, assertions and moved clock that earlier ones leave
 * behind, so their order matters.
 */
import { generateKeyPairSync, hash, randomUUID, sign } from "node:crypto";
import { createOperationClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { registrationOperations } from "@corvane/client-sdk/controlPlane/operations/runtimeIdentity.ts";
import { expect, test } from "vitest";
import {
  registerTestDesktop,
  testMetadata,
} from "../../../src/host/runtimeIdentity/testing/registeredDesktop.ts";
import { readEvents } from "../events/eventLog.ts";
import { startTestWorkspace } from "../testing/controlPlane.ts";
import { requestIntentDigest } from "./digests.ts";
import { originAssertions, runtimeRegistry } from "./services.ts";

test("a proof needs an open challenge and the signature of the key that it was issued for", async () => {
  const { plane, scope, wait, addMember } = await startTestWorkspace();
  const { tenantId, workspaceId, accessToken } = scope;
  const client = createOperationClient(registrationOperations, { baseUrl: plane.baseUrl(), surface: "test" });
  const [own, other] = [generateKeyPairSync("ed25519"), generateKeyPairSync("ed25519")];
  const der = (pair: typeof own) => pair.publicKey.export({ type: "spki", format: "der" });
  const machineInstallationId = randomUUID();
  // The challenge is always asked for with the hash of own, while signer and shown can differ from
  // it. This lets a test break the signature alone or the key as well.
  const proofBy = async (signer = own, shown = own) => {
    const input = { scopedKeyId: hash("sha256", der(own)), intendedAction: "REGISTER" } as const;
    const challenge = await client.issueRuntimeIdentityChallengeV2(tenantId, workspaceId, input, accessToken);
    // Each proof has a new challenge and boot id but the same installation id, as if one computer
    // restarted. Ed25519 takes no separate digest, hence the null algorithm.
    return {
      ...testMetadata,
      ...challenge,
      publicKey: der(shown).toString("base64url"),
      keyAlgorithm: "ED25519",
      signature: sign(null, Buffer.from(challenge.signingPayload), signer.privateKey).toString("base64url"),
      machineInstallationId,
      processBootId: randomUUID(),
      platformCode: "MACOS",
      protocolVersion: 2,
    } as const;
  };
  const prove = (proof: Awaited<ReturnType<typeof proofBy>>, token = accessToken) =>
    client.proveRuntimeRegistrationV2(tenantId, workspaceId, proof, token);

  // Here other signs but own is shown, so the signature doesn't verify.
  await expect(prove(await proofBy(other))).rejects.toThrow("RUNTIME_IDENTITY_SIGNATURE_INVALID");
  // Here the signature fits the shown key, but that key's hash is not the one the challenge was
  // issued for.
  await expect(prove(await proofBy(other, other))).rejects.toThrow("RUNTIME_IDENTITY_KEY_MISMATCH");
  const late = await proofBy();
  wait(120_000);
  await expect(prove(late)).rejects.toThrow("RUNTIME_IDENTITY_CHALLENGE_INVALID");
  const proof = await proofBy();
  // Another member can't use the challenge, and trying doesn't spend it: the same proof succeeds
  // for its own member right after.
  await expect(prove(proof, addMember("ADMIN").accessToken)).rejects.toThrow(
    "RUNTIME_IDENTITY_CHALLENGE_INVALID",
  );
  const first = await prove(proof);
  // The challenge was spent by the success above.
  await expect(prove(proof)).rejects.toThrow("RUNTIME_IDENTITY_CHALLENGE_INVALID");
  // The key is already bound to the first installation id, so a fresh, well-signed proof naming
  // another is refused.
  await expect(prove({ ...(await proofBy()), machineInstallationId: randomUUID() })).rejects.toThrow(
    "OWNERSHIP_CONFLICT",
  );

  // The same key and computer give a new registration and credential under the same logical
  // runtime.
  const second = await prove(await proofBy());
  const registry = plane.service(runtimeRegistry);
  expect(registry.authenticate(second.registrationId, second.credential).logicalRuntimeId).toBe(
    first.logicalRuntimeId,
  );
  expect(() => registry.authenticate(second.registrationId, first.credential)).toThrow("UNAUTHORIZED");
  // The credential is still the right one for this registration, so the refusal comes from its
  // having ended and not from a mismatch.
  expect(() => registry.authenticate(first.registrationId, first.credential)).toThrow(
    "RUNTIME_REGISTRATION_ENDED",
  );
  // A third registration revokes the second and removes the first, so just one ended registration
  // remains to be found.
  await prove(await proofBy());
  expect([first, second].map((each) => registry.find(each.registrationId)?.readiness)).toEqual([
    undefined,
    "REVOKED",
  ]);
});

test("an assertion is accepted once, for its own request, member and workspace, while it lasts", async () => {
  const { plane, scope, wait, addMember, addWorkspace } = await startTestWorkspace();
  const { identity } = await registerTestDesktop(plane, scope);
  const assertions = plane.service(originAssertions);
  const digest = requestIntentDigest([scope.workspaceId, "SEND", "hello"]);
  // The callback hands the lent assertion straight back, so the test can consume it by itself,
  // more than once.
  const issue = () => identity.withOriginAssertion(scope.workspaceId, digest, (lent) => lent);
  const assertion = await issue();
  // Each case alters one thing: the assertion is absent, or the digest, token, member or workspace
  // differs.
  const refusals: [Parameters<typeof assertions.consume>, string][] = [
    [[scope, undefined, digest], "EXECUTION_ORIGIN_ASSERTION_REQUIRED"],
    [
      [scope, assertion, requestIntentDigest([scope.workspaceId, "SEND", "changed"])],
      "DESKTOP_ORIGIN_INTENT_MISMATCH",
    ],
    [[scope, { ...assertion, assertionToken: "x".repeat(43) }, digest], "EXECUTION_ORIGIN_ASSERTION_INVALID"],
    [[addMember("ADMIN"), assertion, digest], "EXECUTION_ORIGIN_ASSERTION_INVALID"],
    [[await addWorkspace("other"), assertion, digest], "EXECUTION_ORIGIN_ASSERTION_INVALID"],
  ];
  for (const [values, code] of refusals) expect(() => assertions.consume(...values)).toThrow(code);
  // Success after five refusals shows that a refused attempt doesn't use the assertion up.
  expect(assertions.consume(scope, assertion, digest).registrationId).toBe(
    identity.snapshot().registrationId,
  );
  expect(() => assertions.consume(scope, assertion, digest)).toThrow("EXECUTION_ORIGIN_ASSERTION_REPLAYED");

  // Needs a new assertion, since a used one would be refused as a replay whatever its age.
  const late = await issue();
  wait(120_000);
  expect(() => assertions.consume(scope, late, digest)).toThrow("EXECUTION_ORIGIN_ASSERTION_EXPIRED");
  // Issued after the clock moved, so it hasn't expired; it fails because the desktop has quit in
  // the meantime.
  const orphaned = await issue();
  await identity.prepareForQuit();
  expect(() => assertions.consume(scope, orphaned, digest)).toThrow("DESKTOP_ORIGIN_RUNTIME_NOT_READY");
});

test("a digest that was swapped after signing gets no assertion", async () => {
  const { plane, scope } = await startTestWorkspace();
  const [signed, swapped] = ["a".repeat(64), "b".repeat(64)];
  const { identity } = await registerTestDesktop(plane, scope, {
    // Swaps the digest in the outgoing body, after the desktop has signed. Requests that don't
    // contain it pass unchanged, so registering still works.
    fetch: (url, init) =>
      fetch(url, { ...init, body: (init.body as string | undefined)?.replace(signed, swapped) ?? null }),
  });
  await expect(identity.withOriginAssertion(scope.workspaceId, signed, String)).rejects.toThrow(
    "RUNTIME_IDENTITY_SIGNATURE_INVALID",
  );
});

test("a runtime is its owner's, announces only real changes, and goes with the membership", async () => {
  const { plane, client, scope, addMember } = await startTestWorkspace();
  // The member owns the desktop and the stranger is an ordinary member of the same workspace,
  // which separates ownership from membership.
  const [member, stranger] = [addMember("MEMBER"), addMember("MEMBER", "stranger@example.com")];
  const { tenantId, workspaceId } = scope;
  const { identity } = await registerTestDesktop(plane, member);
  const { logicalRuntimeId, registrationId = "" } = await identity.refreshRuntimeMetadata();
  const read = (token: string) =>
    client.getRuntimeRegistrationSnapshotV2(tenantId, workspaceId, registrationId, token);

  expect(await client.listOwnLogicalRuntimesV2(tenantId, workspaceId, member.accessToken)).toMatchObject([
    { logicalRuntimeId, readiness: "READY" },
  ]);
  // Having no runtime gives an empty object and not an error.
  expect(await client.getOwnDefaultLogicalRuntimeV2(tenantId, workspaceId, stranger.accessToken)).toEqual({});
  // The workspace's first account may read a member's registration, while the stranger gets the
  // answer for one that doesn't exist.
  expect((await read(scope.accessToken)).tools).toHaveLength(1);
  await expect(read(stranger.accessToken)).rejects.toThrow("RUNTIME_REGISTRATION_NOT_FOUND");
  // The array must match in length too, so the metadata refresh above added no third event.
  expect(
    readEvents(plane, member, "0")?.filter(({ aggregateType }) => aggregateType === "runtime"),
  ).toMatchObject([
    { aggregateVersion: 1, payload: { readiness: "REGISTERING" } },
    { aggregateVersion: 2, payload: { readiness: "READY" } },
  ]);

  await client.leaveWorkspaceV1(workspaceId, '"1"', member.accessToken);
  // Leaving deletes the membership row, and the cascade through logical_runtimes takes the
  // registration with it.
  expect(plane.service(runtimeRegistry).find(registrationId)).toBeUndefined();
});
