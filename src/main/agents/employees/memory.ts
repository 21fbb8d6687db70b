/*
 * Changes an employee's memory: promotes, corrects, rejects or invalidates entries, and updates
 * the snapshot and the policy. Each method calls versioned first, which turns the ids and expected
 * version into the leading arguments of the client call. Free input is then parsed against its
 * schema, and only the parsed value is sent. Just the policy update maps its failures to a problem
 * code.
 */
import {
  memoryPolicyProblemCode,
  type MemoryCorrection,
  type MemoryPolicyInput,
  type MemorySnapshotInput,
} from "@corvane/client-sdk/agents/memory.ts";
import {
  memoryCorrectionSchema,
  memoryPolicySchema,
  memoryReason,
  memorySnapshotSchema,
} from "@corvane/client-sdk/agents/schemas.ts";
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import { strongEtag, withProblemCode, type AgentsContext } from "../context.ts";

const MAX_SNAPSHOT_ENTRIES = 100;

/**
 * Shared by rejecting and invalidating. It is evaluated as an argument, so an invalid reason
 * throws before the client is called.
 */
const reasonBody = (reason: string) => ({
  reason: parse(memoryReason, reason, "DESKTOP_AGENT_MEMORY_REASON_INVALID"),
});

/**
 * Receives a function so that the request itself runs under withProblemCode; parsing done
 * beforehand keeps its own error code.
 */
const preserveMemoryPolicyProblem = <Result>(operation: () => Promise<Result>) =>
  withProblemCode(memoryPolicyProblemCode, "MEMORY_POLICY_OPERATION_FAILED", operation);

export function employeeMemory({ client, target }: AgentsContext) {
  // Joins path and version tag into one list, which callers spread ahead of their body and bearer.
  // The const assertion keeps it a tuple; as a plain array its length would be unknown to the type
  // checker and the spread into fixed parameters would not compile.
  async function versioned(workspaceId: string, id: string, expectedVersion: number) {
    const { path, bearer } = await target(workspaceId, id);
    return { record: [...path, strongEtag(expectedVersion)] as const, bearer };
  }

  return {
    async promoteMemory(workspaceId: string, candidateId: string, expectedVersion: number) {
      const { record, bearer } = await versioned(workspaceId, candidateId, expectedVersion);
      await client.promoteDigitalEmployeeMemoryCandidateV1(...record, bearer);
    },

    async correctAndPromoteMemory(
      workspaceId: string,
      candidateId: string,
      expectedVersion: number,
      correction: MemoryCorrection,
    ) {
      const { record, bearer } = await versioned(workspaceId, candidateId, expectedVersion);
      const body = parse(memoryCorrectionSchema, correction, "DESKTOP_AGENT_MEMORY_CORRECTION_INVALID");
      await client.correctAndPromoteDigitalEmployeeMemoryCandidateV1(...record, body, bearer);
    },

    async rejectMemory(workspaceId: string, candidateId: string, expectedVersion: number, reason: string) {
      const { record, bearer } = await versioned(workspaceId, candidateId, expectedVersion);
      await client.rejectDigitalEmployeeMemoryCandidateV1(...record, reasonBody(reason), bearer);
    },

    async invalidateMemory(workspaceId: string, memoryId: string, expectedVersion: number, reason: string) {
      const { record, bearer } = await versioned(workspaceId, memoryId, expectedVersion);
      await client.invalidateDigitalEmployeeMemoryV1(...record, reasonBody(reason), bearer);
    },

    async updateMemorySnapshot(
      workspaceId: string,
      employeeId: string,
      expectedVersion: number,
      input: MemorySnapshotInput,
    ) {
      const { record, bearer } = await versioned(workspaceId, employeeId, expectedVersion);
      // Each list keeps its first 100 entries before validation, so 130 risks become 100 without
      // an error. Entries that matter most must therefore come first. The order of the names on
      // the left must match the order of the lists on the right.
      const [risks, openQuestions, nextActions] = [input.risks, input.openQuestions, input.nextActions].map(
        (entries) => entries.slice(0, MAX_SNAPSHOT_ENTRIES),
      );
      // The shortened lists come after the spread and so replace the originals in a copy; the
      // caller's input is not changed.
      const snapshot = { ...input, risks, openQuestions, nextActions };
      const body = parse(memorySnapshotSchema, snapshot, "DESKTOP_AGENT_MEMORY_SNAPSHOT_INVALID");
      await client.updateDigitalEmployeeMemorySnapshotV1(...record, body, bearer);
    },

    async updateMemoryPolicy(
      workspaceId: string,
      employeeId: string,
      expectedVersion: number,
      input: MemoryPolicyInput,
    ) {
      const { record, bearer } = await versioned(workspaceId, employeeId, expectedVersion);
      const policy = parse(memoryPolicySchema, input, "DESKTOP_AGENT_MEMORY_POLICY_INVALID");
      // The policy is already parsed here, so only failures of the request pass through the
      // problem mapping.
      await preserveMemoryPolicyProblem(() =>
        client.updateDigitalEmployeeMemoryPolicyV1(...record, policy, bearer),
      );
    },
  };
}
