import type { Page } from "../agents/directory.ts";
import type { AgentRecord, WorkerKind, WorkerVisibility } from "../agents/workers.ts";
import type { AvailableModelProviderRecord } from "../controlPlane/operations/models.ts";
import type { OrganizationRecord } from "../controlPlane/operations/organizations.ts";
import { isOneOf } from "../validation/values.ts";
import { squadRoutingStrategies, type SquadRoutingStrategy } from "../workbench/squads.ts";

/** A squad is a team of agents with a leader. Times are ISO 8601. */

export const MAX_SQUAD_MEMBERS = 200;
export const SQUAD_TEXT_LIMITS = { name: 100, description: 2000, instructions: 32_000, responsibility: 100 };

/** Setting "DISABLED" takes a member out of the squad. */
export const SQUAD_MEMBER_STATUSES = ["ACTIVE", "PAUSED", "DISABLED"] as const;
export type SquadMemberStatus = (typeof SQUAD_MEMBER_STATUSES)[number];

export const SQUAD_MEMBER_ROLES = ["LEADER", "MEMBER"] as const;

/** "DELETED" is also a worker that its owner no longer shares with the squad. */
export type SquadMemberPresence = "WORKING" | "IDLE" | "OFFLINE" | "ARCHIVED" | "DELETED";

/** The directory names the three member commands in place of "MANAGE_MEMBERS". */
export type SquadAction =
  | "VIEW"
  | "USE"
  | "UPDATE"
  | "MANAGE_MEMBERS"
  | "SET_MEMBER"
  | "SET_HUMAN_MEMBER"
  | "CREATE_AGENT"
  | "MANAGE_PERMISSIONS"
  | "ARCHIVE"
  | "RESTORE"
  | "DELETE";

export interface SquadMember {
  readonly workerId: string;
  readonly name: string;
  readonly workerKind: WorkerKind;
  readonly avatarObjectId?: string | undefined;
  readonly role: (typeof SQUAD_MEMBER_ROLES)[number];
  readonly status: SquadMemberStatus;
  readonly responsibility: string;
  readonly presence: SquadMemberPresence;
}

export interface SquadHumanMember {
  readonly actorId: string;
  readonly name: string;
  readonly status: SquadMemberStatus;
  readonly responsibility: string;
}

export interface Squad {
  readonly id: string;
  readonly version: number;
  readonly name: string;
  readonly description: string;
  /** Empty for those who may only see the squad. */
  readonly instructions: string;
  readonly leaderId: string;
  readonly routingStrategy: SquadRoutingStrategy;
  /** Rises with each change of the leader, the strategy or the agent members. */
  readonly routingPolicyVersion: number;
  readonly visibility: WorkerVisibility;
  readonly organizationId?: string | undefined;
  readonly avatarObjectId?: string | undefined;
  readonly ownerId: string;
  readonly lifecycle: "ACTIVE" | "ARCHIVED";
  readonly archivedAt?: string | undefined;
  /** With the leader, in the order in which they joined. */
  readonly members: readonly SquadMember[];
  readonly humanMembers: readonly SquadHumanMember[];
  readonly allowedActions: readonly SquadAction[];
  /** The conversation turns that it has taken. */
  readonly useCount: number;
  readonly lastUsedAt?: string | undefined;
  readonly createdAt: string;
  readonly updatedAt: string;
}

/** The counts cover all that the caller may see, whatever the query. */
export interface SquadDirectoryPage extends Page<Squad> {
  readonly counts: Readonly<Record<"ALL" | "MINE" | "RUNNING" | "DISABLED", number>>;
  readonly organizationCounts: Readonly<Record<string, number>>;
}

/** A worker that the caller may put into a squad. */
export type SquadCandidate = Pick<
  AgentRecord,
  | "id"
  | "name"
  | "workerKind"
  | "lifecycle"
  | "roleTitle"
  | "avatarObjectId"
  | "onlineState"
  | "activeExecutions"
>;

export interface SquadEditorOptions {
  readonly agents: readonly SquadCandidate[];
  readonly organizations: readonly OrganizationRecord[];
  readonly modelProviders: readonly AvailableModelProviderRecord[];
}

export interface SquadsRouteState extends SquadEditorOptions {
  readonly actorId: string;
  /** The selected squad, or else all active ones. */
  readonly squads: readonly Squad[];
  readonly selected?: Squad;
}

/** What everybody who sees a squad learns about one of its agents. */
export interface SquadMemberDetail {
  readonly member: SquadMember;
  readonly description: string;
  readonly roleTitle: string;
  readonly model?: string | undefined;
  readonly skills: readonly string[];
  readonly runCount: number;
  /** Whether the caller may open the worker's own page. */
  readonly canView: boolean;
}

export interface SquadLeaderProposal {
  readonly name: string;
  readonly description: string;
  readonly instructions: string;
}

export const LEADER_GENERATION_MODES = ["from_requirement", "from_members", "both"] as const;
export type LeaderGenerationMode = (typeof LEADER_GENERATION_MODES)[number];

export const normalizeSquadRoutingStrategy = (value: unknown): SquadRoutingStrategy =>
  isOneOf(value, squadRoutingStrategies) ? value : "CAPABILITY_MATCH";

/** Whether the member takes work: it is not paused, and its worker is still there. */
export const isActiveWorkbenchSquadMembership = ({
  status,
  presence,
}: Pick<SquadMember, "status" | "presence">): boolean =>
  status === "ACTIVE" && presence !== "ARCHIVED" && presence !== "DELETED";

export const isAvailableWorkbenchSquadMember = ({
  lifecycle,
  name,
}: Pick<AgentRecord, "lifecycle" | "name">): boolean => lifecycle === "ACTIVE" && name.trim() !== "";
