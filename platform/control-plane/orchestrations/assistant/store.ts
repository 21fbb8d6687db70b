import type {
  OrchestrationBuildRequest,
  OrchestrationBuildResponse,
} from "@corvane/client-sdk/orchestrations/assistant/build.ts";
import type { ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import type { ControlPlane, WorkspaceCaller } from "../../module.ts";
import { recordTable, type StoredRecord, type WorkspaceScope } from "../../storage/records.ts";

interface Exchange {
  readonly asked: string;
  /** As the model gave it, while it is one of the latest. */
  readonly answered?: unknown;
}

interface MemberOwned {
  readonly orchestrationId: string;
  readonly actorId: string;
}

const ownEvent = ({ orchestrationId, actorId }: MemberOwned) => ({
  aggregateId: orchestrationId,
  targetUserId: actorId,
});

/** A member's last build for an orchestration, with what was said before it. */
export const buildTable = recordTable<
  MemberOwned & {
    readonly request: Omit<OrchestrationBuildRequest, "sources">;
    readonly sourceIds: readonly string[];
    readonly response: OrchestrationBuildResponse;
    readonly exchanges: readonly Exchange[];
    /** To the model: what the user wants now, and what has become of the last proposal. */
    readonly told: {
      readonly request?: string;
      readonly remark?: string;
      readonly lastProposalWas?: string;
      readonly agreedPlan?: readonly string[];
    };
  }
>({
  name: "orchestration_builds",
  aggregateType: "orchestration_assistant",
  notFoundCode: "ORCHESTRATION_BUILD_NOT_FOUND",
  event: ownEvent,
});
export type StoredBuild = ReturnType<typeof buildTable.get>;

export const sessionTable = recordTable<
  MemberOwned & {
    readonly title: string;
    readonly revision: number;
    /** Null once it has been cleared, so that its revisions go on. */
    readonly state: ValueRecord | null;
  }
>({
  name: "orchestration_assistant_sessions",
  aggregateType: "orchestration_assistant_session",
  notFoundCode: "ORCHESTRATION_ASSISTANT_SESSION_NOT_FOUND",
  event: ownEvent,
});

/** Texts of files that describe a process. */
export const sourceTable = recordTable<{
  readonly actorId: string;
  readonly name: string;
  readonly text: string;
}>({
  name: "orchestration_assistant_sources",
  aggregateType: "orchestration_assistant_source",
  notFoundCode: "ORCHESTRATION_SOURCE_NOT_FOUND",
  event: ({ actorId }) => ({ targetUserId: actorId }),
});

export const scenarioTable = recordTable<{
  readonly title: string;
  readonly prompt: string;
  readonly searchText: string;
  readonly visible: boolean;
  readonly rank: number;
}>({
  name: "orchestration_scenarios",
  aggregateType: "orchestration_scenario",
  notFoundCode: "ORCHESTRATION_SCENARIO_NOT_FOUND",
  conflictCode: "ORCHESTRATION_SCENARIO_VERSION_CONFLICT",
});
export type StoredScenario = StoredRecord<{
  readonly title: string;
  readonly prompt: string;
  readonly visible: boolean;
}>;

export const assistantMigrations = {
  "create-orchestration-builds": buildTable.createTable(),
  "create-orchestration-assistant-sessions": sessionTable.createTable(),
  "create-orchestration-assistant-sources": sourceTable.createTable(),
  "create-orchestration-scenarios": scenarioTable.createTable(),
};

export const ownId = ({ actorId }: Pick<WorkspaceCaller, "actorId">, orchestrationId: string) =>
  `${orchestrationId}:${actorId}`;

/** With an orchestration goes what was said about it. */
export function deleteConversationsOf(
  plane: ControlPlane,
  scope: WorkspaceScope,
  orchestrationId: string,
): void {
  for (const table of [buildTable, sessionTable])
    for (const { id } of table.list(plane, scope, { where: { orchestrationId } }))
      table.remove(plane, scope, { id, tag: null, eventType: "OrchestrationPurged" });
}
