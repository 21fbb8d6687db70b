import {
  canonicalValue,
  capabilityAttestationText,
  desktopOriginAudience,
  desktopOriginSigningPayload,
} from "@corvane/client-sdk/runtimeIdentity/canonical.ts";
import { expect, test } from "vitest";
import {
  desktopRequestIntentDigest,
  directExecutionIntentDigest,
  runtimeCapabilityAttestation,
} from "./digests.ts";
import { normalizeDirectExecution, type DirectExecutionRequest } from "./directExecution.ts";
import { validateMetadata } from "./metadata.ts";

const ID = "11111111-1111-4111-8111-111111111111";
const tool = {
  protocolFamily: "CV_AGENT",
  health: "HEALTHY",
  executablePath: "/opt/agent/run",
  version: "1.2.3",
  models: ["model-b", "model-a"],
} as const;
const agentInvocation = {
  userText: "",
  prompt: "Summarise the report",
  expectedWorkerVersion: 3,
  modelSelection: { provider: "vendor-a", model: "model-1" },
};
const normalize = (input: Partial<DirectExecutionRequest>) =>
  normalizeDirectExecution({ workerId: ID, idempotencyKey: "request-1", ...input });

test("the digests are those that the platform computes", () => {
  const request = {
    requiredCapabilities: ["git", "docker", "git"],
    workingDirectory: " ",
    taskBrief: "Fix the build",
  };
  expect([
    desktopRequestIntentDigest(["abc", 7, true, undefined]),
    directExecutionIntentDigest(normalize({ request })),
    directExecutionIntentDigest(normalize({ agentInvocation })),
    runtimeCapabilityAttestation([tool]),
  ]).toEqual([
    "19ffd4d6d38dc4f85de34fd2ed9f682dc77636da8593ce5af24ddd5ffcf01b34",
    "20c981b49b8ed6c7abea02c2ac40d775cd1cc194678e09fffea5a679bdbab5e9",
    "935471cedd1223cf6196649cee62c93f80cfa11815c5f90174ea240fae14bbcd",
    "40fc27159bf0ce5c1dc23f60b0ce46b819658555e4dc05d7f772aec751b75b77",
  ]);
});

test("encodings count bytes, and sort encoded members and protocol families", () => {
  expect([canonicalValue("é"), canonicalValue(["z", "abcdefghij"])]).toEqual([
    "2:é;",
    "18:10:abcdefghij;1:z;;",
  ]);
  const text = capabilityAttestationText(
    ["AB", "A1", "a_b", "AB_"].map((protocolFamily) => ({ ...tool, protocolFamily })),
  );
  expect(text.match(/(?<=tool;\d:)\w+/g)).toEqual(["A_B", "A1", "AB", "AB_"]);
  expect(normalize({ request: { timeoutMs: 1001 } }).request).toMatchObject({
    timeout: "PT1.001S",
    queueTimeout: "PT7200S",
  });
});

test("an origin payload is the challenge as received and five lines", () => {
  const [nonce, digest] = ["n".repeat(43), "d".repeat(64)];
  expect(desktopOriginSigningPayload(" challenge\n", ID, nonce, digest, desktopOriginAudience(ID))).toBe(
    ` challenge\n\nproofKind=DESKTOP_EXECUTION_ORIGIN\nregistrationId=${ID}\nrequestNonce=${nonce}\nrequestIntentDigest=${digest}\n` +
      "requestAudience.b64=UE9TVCAvdjIvdGVuYW50cy8xMTExMTExMS0xMTExLTQxMTEtODExMS0xMTExMTExMTExMTEvZXhlY3V0aW9ucw",
  );
});

test.each<[Partial<DirectExecutionRequest>, string]>([
  [{ idempotencyKey: " 1234567 " }, "EXECUTION_IDEMPOTENCY"],
  [{ request: { timeoutMs: 999 } }, "EXECUTION_TIMEOUT"],
  [{ request: { taskBrief: "a".repeat(8001) } }, "EXECUTION_TASK_BRIEF"],
  [
    { request: { knowledge: Array.from({ length: 2 }, () => ({ skillId: ID, version: 1 })) } },
    "EXECUTION_KNOWLEDGE",
  ],
  [{ agentInvocation: { ...agentInvocation, attachmentIds: [ID, ID] } }, "AGENT_INVOCATION"],
  [{ agentInvocation: { ...agentInvocation, attachmentIds: [ID], agentTestRun: true } }, "AGENT_INVOCATION"],
])("bad direct execution %# is refused", (input, code) => {
  expect(() => normalize(input)).toThrow(`DESKTOP_${code}_INVALID`);
});

test.each([
  [{ availableSlots: 3 }, "METADATA_INVALID"],
  [{ tools: [tool, { ...tool, protocolFamily: "cv_agent" }] }, "METADATA_INVALID"],
  [{ binaryHashes: { node: "A".repeat(64) } }, "METADATA_INVALID"],
  [{ tools: [{ ...tool, version: "2" }] }, "CAPABILITY_ATTESTATION_MISMATCH"],
])("bad metadata %# is refused", (change, code) => {
  const capabilityAttestation = runtimeCapabilityAttestation([tool]);
  const metadata = {
    displayName: " a ",
    runnerVersion: "1",
    binaryHashes: {},
    capabilityAttestation,
    totalSlots: 2,
    availableSlots: 2,
    tools: [tool],
  };
  expect(validateMetadata(metadata).displayName).toBe("a");
  expect(() => validateMetadata({ ...metadata, ...change })).toThrow(`RUNTIME_REGISTRATION_${code}`);
});
