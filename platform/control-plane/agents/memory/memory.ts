import type {
  EmployeeMemory,
  MemoryPolicyInput,
  MemorySnapshotInput,
} from "@corvane/client-sdk/agents/memory.ts";
import {
  employeeMemoryOperations,
  type ConversationTurn,
} from "@corvane/client-sdk/controlPlane/operations/employeeMemory.ts";
import { shareScores } from "../../documents/text/ranking.ts";
import { indexTerms, queryTerms } from "../../documents/text/terms.ts";
import { executionQueue, executionResources } from "../../executions/services.ts";
import { ApiError, controlPlaneModule, type ControlPlane } from "../../module.ts";
import { provide } from "../../services.ts";
import { fragment } from "../../storage/fragments.ts";
import { field, recordTable, type RecordChange, type WorkspaceScope } from "../../storage/records.ts";
import { allowedActions, requireActiveWorker, requireEmployee } from "../access.ts";
import { MAX_QUERY_TERMS } from "../knowledge/retrieval.ts";
import { employeeContextSections, type Member } from "../services.ts";
import { deletedWithWorker, findWorker, VERSION_CONFLICT, type Worker } from "../store.ts";
import { settingsTable } from "../../storage/settings.ts";
import { extractCandidates } from "./candidates.ts";

const DAY_MS = 24 * 60 * 60_000;
const MAX_LISTED = 1000;
/** Of the memories, and again of the snapshot. */
const MAX_RECALL_LENGTH = 16_000;
const MAX_ENTRY_LENGTH = 8000;
const MEMORY_TITLE = "## Your memory\nWhere entries disagree, the latest one holds.";

type MemoryFields = Omit<EmployeeMemory, "id" | "version" | "updatedAt"> & { readonly turnKey: string };

const memories = recordTable<MemoryFields>({
  name: "employee_memories",
  aggregateType: "memory",
  notFoundCode: "MEMORY_NOT_FOUND",
  conflictCode: VERSION_CONFLICT,
  event: ({ employeeId }) => ({ payload: { workerId: employeeId } }),
});

const snapshots = settingsTable<MemorySnapshotInput>({
  name: "memory_snapshots",
  aggregateType: "memory",
  conflictCode: VERSION_CONFLICT,
  defaults: { currentJudgment: "", risks: [], openQuestions: [], nextActions: [], sourceMemoryIds: [] },
});

const policies = settingsTable<MemoryPolicyInput>({
  name: "memory_policies",
  aggregateType: "memory",
  conflictCode: "MEMORY_POLICY_VERSION_CONFLICT",
  defaults: { autoPromoteLowRisk: false, retentionDays: 365 },
});

/** Newest first, without those that nobody has touched for the retention period. */
function retained(
  plane: ControlPlane,
  scope: WorkspaceScope,
  employeeId: string,
  status: EmployeeMemory["status"],
) {
  const since = new Date(plane.now() - policies.read(plane, scope, employeeId).retentionDays * DAY_MS);
  const filter = fragment`${field("updatedAt")} >= ${since.toISOString()}`;
  return memories.list(plane, scope, { where: { employeeId, status }, filter, descending: true }, MAX_LISTED);
}

/** With all that its reviewer has written into it. The day alone would not tell which of two instructions is the later one. */
function renderMemoryEntry({ subject, summary, occurredAt, experience }: EmployeeMemory): string {
  const entry = `- ${subject}, ${occurredAt}: ${summary}`;
  if (!experience) return entry;
  const { scenario, methodSteps, result, resultStatus, lessons, reusableWhen } = experience;
  const parts = {
    Situation: scenario,
    Steps: methodSteps.join("; "),
    Result: `${result} (${resultStatus.toLowerCase()})`,
    Lessons: lessons.join("; "),
    "To be used when": reusableWhen,
  };
  return [entry, ...Object.entries(parts).map(([name, text]) => `  - ${name}: ${text}`)].join("\n");
}

/** As many as fit: the most important ones, of these the ones that bear on the task, and of those the newest. The latest one comes first. */
function renderMemories(memories: readonly EmployeeMemory[], brief: string, maxLength: number): string {
  const entries = memories.map((memory) => ({
    memory,
    text: renderMemoryEntry(memory).slice(0, MAX_ENTRY_LENGTH).toWellFormed(),
  }));
  const whole = entries.reduce((sum, { text }) => sum + text.length + 1, MEMORY_TITLE.length);
  const scores =
    whole <= maxLength
      ? []
      : shareScores(
          queryTerms(brief).slice(0, MAX_QUERY_TERMS),
          entries.map(({ text }) => new Set(indexTerms(text))),
        );
  const fitting = entries
    .map((entry, index) => ({ ...entry, score: scores[index] || 0 }))
    .toSorted((one, other) => other.memory.importance - one.memory.importance || other.score - one.score);
  let length = MEMORY_TITLE.length;
  const chosen = fitting.filter(({ text }) => {
    const fits = length + text.length + 1 <= maxLength;
    if (fits) length += text.length + 1;
    return fits;
  });
  const rendered = chosen
    .toSorted((one, other) => Date.parse(other.memory.occurredAt) - Date.parse(one.memory.occurredAt))
    .map(({ text }) => text);
  const missing = entries.length - rendered.length;
  // Else it would tell people that they have never said something.
  const rest =
    missing > 0 ? [`(You remember ${missing} more entries, for which there is no room here.)`] : [];
  return rendered.length > 0 ? [MEMORY_TITLE, ...rendered, ...rest].join("\n") : "";
}

function renderMemory(plane: ControlPlane, scope: WorkspaceScope, employeeId: string, brief: string): string {
  const { currentJudgment, risks, openQuestions, nextActions } = snapshots.read(plane, scope, employeeId);
  const sections = {
    "Your current judgment": currentJudgment ? [currentJudgment] : [],
    Risks: risks,
    "Open questions": openQuestions,
    "Next actions": nextActions,
  };
  const snapshot = Object.entries(sections)
    .filter(([, entries]) => entries.length > 0)
    .map(([title, entries]) => `## ${title}\n${entries.map((entry) => `- ${entry}`).join("\n")}`)
    .join("\n\n")
    .slice(0, MAX_RECALL_LENGTH);
  const remembered = renderMemories(retained(plane, scope, employeeId, "ACTIVE"), brief, MAX_RECALL_LENGTH);
  return [remembered, snapshot].filter(Boolean).join("\n\n");
}

/** What has come without its writer's yes: all that waits for a review, and the whole requests that needed none. */
const FORGET_UNSHARED = `
  DELETE FROM employee_memories WHERE data ->> '$.status' = 'PENDING'
    OR (data ->> '$.status' = 'ACTIVE' AND data ->> '$.predicate' = 'requested' AND data ->> '$.version' = 1)`;

/** Whether a statement is known and nothing else has been said about it since. Otherwise it has to be learned anew, to hold again. */
function isLastWord(text: string, saidAt: string, known: readonly EmployeeMemory[]): boolean {
  const times = known.flatMap(({ objectText, occurredAt }) => (objectText === text ? occurredAt : []));
  const last = times.toSorted().at(-1);
  if (last === undefined) return false;
  const terms = new Set(queryTerms(text));
  return !known.some(
    ({ objectText, occurredAt }) =>
      occurredAt > last && occurredAt < saidAt && queryTerms(objectText).some((term) => terms.has(term)),
  );
}

/** Whether the turn has candidates, from now or from an earlier submission. */
function propose(plane: ControlPlane, member: Member, employee: Worker, turn: ConversationTurn): boolean {
  if (!turn.isShared) return false;
  const { id: employeeId } = employee;
  const turnKey = `${member.actorId}:${turn.sourceSessionId}:${turn.sourceSequence}`;
  if (memories.count(plane, member, { where: { employeeId, turnKey } }) > 0) return true;
  const author = plane.sql.get`SELECT display_name FROM memberships
    WHERE workspace_id = ${member.workspaceId} AND actor_id = ${member.actorId}`?.["display_name"] as string;
  const { autoPromoteLowRisk } = policies.read(plane, member, employeeId);
  const known = (["PENDING", "ACTIVE"] as const).flatMap((status) =>
    retained(plane, member, employeeId, status),
  );
  const candidates = extractCandidates(author, turn.text).filter(
    ({ objectText }) => !isLastWord(objectText, turn.occurredAt, known),
  );
  plane.transaction(() => {
    for (const content of candidates) {
      memories.create(plane, member, "MemoryProposed", {
        ...content,
        employeeId,
        turnKey,
        status: autoPromoteLowRisk && content.riskLevel === "LOW" ? "ACTIVE" : "PENDING",
        sourceActorId: member.actorId,
        occurredAt: turn.occurredAt,
      });
    }
  });
  return candidates.length > 0;
}

export const employeeMemory = controlPlaneModule({
  name: "employeeMemory",
  dependsOn: ["agents"],
  operations: employeeMemoryOperations,
  migrations: {
    "create-memories": memories.createTable(),
    "index-memories": memories.createIndex("employeeId", "status"),
    "own-memories": deletedWithWorker("employee_memories", "employeeId"),
    "create-snapshots": snapshots.createTable(),
    "own-snapshots": deletedWithWorker("memory_snapshots", "id"),
    "create-policies": policies.createTable(),
    "own-policies": deletedWithWorker("memory_policies", "id"),
    "forget-unshared": FORGET_UNSHARED,
  },
  provides: [
    // Others' requesters have nobody who would ask them.
    provide(
      executionResources,
      () =>
        ({ workerKind, source }) =>
          workerKind === "DIGITAL_EMPLOYEE" && source.type === "DIRECT"
            ? { runtimeEnvironment: { CORVANE_REMEMBERS_RULES: "1" } }
            : {},
    ),
    provide(
      employeeContextSections,
      (plane) => (scope, id, _readerIds, brief) => renderMemory(plane, scope, id, brief),
    ),
  ],
  handlers: (plane) => {
    function review(
      member: Member,
      id: string,
      tag: string,
      from: EmployeeMemory["status"],
      change: RecordChange<MemoryFields>,
    ): void {
      const memory = memories.get(plane, member, id.toLowerCase());
      requireEmployee(plane, member, memory.employeeId, "UPDATE");
      memories.update(plane, member, { id: memory.id, tag, eventType: "MemoryReviewed" }, ({ status }) => {
        if (status !== from) throw new ApiError(409, "MEMORY_STATE_CONFLICT");
        return change;
      });
    }

    return {
      getDigitalEmployeeMemoryV1(caller, _tenant, _workspace, workerId) {
        const { id } = requireEmployee(plane, caller, workerId, "MANAGE_PERMISSIONS");
        return {
          candidates: retained(plane, caller, id, "PENDING"),
          memories: retained(plane, caller, id, "ACTIVE"),
          snapshot: snapshots.read(plane, caller, id),
          policy: policies.read(plane, caller, id),
        };
      },

      // A turn may include employees that the member reached only through others; those learn nothing from it.
      proposeDigitalEmployeeConversationMemoryV1(caller, _tenant, _workspace, { employeeIds, ...turn }) {
        for (const id of new Set(employeeIds)) {
          const worker = findWorker(plane, caller, id);
          if (
            worker?.workerKind === "DIGITAL_EMPLOYEE" &&
            allowedActions(plane, caller, worker).includes("USE")
          ) {
            propose(plane, caller, worker, turn);
          }
        }
      },

      consolidateDigitalEmployeeInfiniteMemoryTurnV1(
        caller,
        _tenant,
        _workspace,
        id,
        { executionAttemptIds, ...turn },
      ) {
        const isOwnSuccess = (attemptId: string) => {
          const { workerId, requesterId, state } = plane.service(executionQueue).find(attemptId) ?? {};
          return workerId === id.toLowerCase() && requesterId === caller.actorId && state === "SUCCEEDED";
        };
        if (!executionAttemptIds.every(isOwnSuccess))
          throw new ApiError(409, "MEMORY_TURN_EXECUTION_INVALID");
        const employee = requireActiveWorker(plane, caller, id);
        return employee.workerKind === "DIGITAL_EMPLOYEE" && propose(plane, caller, employee, turn)
          ? { status: "SUCCEEDED" }
          : { status: "SKIPPED", reasonCode: "NO_ACCEPTED_FACT" };
      },

      promoteDigitalEmployeeMemoryCandidateV1: (caller, _tenant, _workspace, id, tag) =>
        review(caller, id, tag, "PENDING", { status: "ACTIVE" }),
      correctAndPromoteDigitalEmployeeMemoryCandidateV1: (caller, _tenant, _workspace, id, tag, correction) =>
        review(caller, id, tag, "PENDING", { ...correction, status: "ACTIVE" }),
      rejectDigitalEmployeeMemoryCandidateV1: (caller, _tenant, _workspace, id, tag, { reason }) =>
        review(caller, id, tag, "PENDING", { reason, status: "REJECTED" }),
      invalidateDigitalEmployeeMemoryV1: (caller, _tenant, _workspace, id, tag, { reason }) =>
        review(caller, id, tag, "ACTIVE", { reason, status: "INVALIDATED" }),
      updateDigitalEmployeeMemorySnapshotV1: (caller, _tenant, _workspace, id, tag, snapshot) =>
        void snapshots.write(plane, caller, requireEmployee(plane, caller, id, "UPDATE").id, tag, snapshot),
      updateDigitalEmployeeMemoryPolicyV1: (caller, _tenant, _workspace, id, tag, policy) =>
        void policies.write(plane, caller, requireEmployee(plane, caller, id, "UPDATE").id, tag, policy),
    };
  },
});
