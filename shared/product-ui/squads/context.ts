import type { DirectoryQuery } from "@corvane/client-sdk/agents/directory.ts";
import type { AgentEditorOptions } from "@corvane/client-sdk/agents/pageData.ts";
import type { PermissionGrant, PermissionPolicy } from "@corvane/client-sdk/agents/permissions.ts";
import type {
  SquadCommand,
  SquadCommandResult,
  SquadCommandType,
} from "@corvane/client-sdk/squads/commands.ts";
import type {
  SquadDirectoryPage,
  SquadEditorOptions,
  SquadMemberDetail,
} from "@corvane/client-sdk/squads/records.ts";
import { createContext, use, type ReactNode } from "react";
import type { ModelDiscoveryApi } from "../agents/runtime/discovery.ts";
import type { ErrorTable } from "../data/errorMessage.ts";
import { useMutation } from "../data/useMutation.ts";

/** The first part of every query key of these screens. */
export const SQUADS = "squads";

export interface SquadsActions extends ModelDiscoveryApi {
  readonly canCreate: boolean;
  readonly loadDirectoryPage: (query: DirectoryQuery) => Promise<SquadDirectoryPage>;
  readonly loadCreationOptions: () => Promise<SquadEditorOptions>;
  readonly loadAgentEditorOptions: () => Promise<AgentEditorOptions>;
  readonly loadMemberDetail: (
    squadId: string,
    workerId: string,
    version: number,
  ) => Promise<SquadMemberDetail>;
  readonly loadPermissions: (squadId: string) => Promise<PermissionPolicy>;
  readonly savePermissions: (
    squadId: string,
    expectedVersion: number,
    grants: readonly PermissionGrant[],
  ) => Promise<PermissionPolicy>;
  readonly execute: (command: SquadCommand) => Promise<SquadCommandResult>;
  readonly openSquad: (squadId: string) => void;
  /** A worker's own page, shown in place. It calls `onLeave` when it has nothing to show any more. */
  readonly renderWorkerDetail: (route: string, onLeave: () => void) => ReactNode;
}

export const SquadsContext = createContext<SquadsActions | undefined>(undefined);

export function useSquads(): SquadsActions {
  const actions = use(SquadsContext);
  if (!actions) throw new Error("SQUADS_PROVIDER_MISSING");
  return actions;
}

export const squadErrors = {
  SQUAD_CONFIGURATION_LOCKED: "squads.error.locked",
  SQUAD_NAME_CONFLICT: "squads.error.nameConflict",
  SQUAD_MEMBER_REQUIRED: "squads.error.memberRequired",
  SQUAD_MEMBER_NOT_SHAREABLE: "squads.error.notShareable",
  SQUAD_MEMBER_LIMIT_EXCEEDED: "squads.error.tooManyMembers",
  DESKTOP_SQUAD_MEMBERS_INVALID: "squads.error.tooManyMembers",
  SQUAD_LEADER_REQUIRED: "squads.error.leaderRequired",
  SQUAD_ARCHIVED: "squads.archivedNotice",
  SQUAD_NOT_FOUND: "squads.error.notFound",
  WORKER_NOT_FOUND: "squads.error.workerUnavailable",
  WORKER_ARCHIVED: "squads.error.workerUnavailable",
  WORKER_NAME_CONFLICT: "squads.error.workerNameConflict",
  RUDUZOROR_VERSION_CONFLICT: "common.error.versionConflict",
  RUDUZOROR_ACCESS_DENIED: "common.error.denied",
  fallback: "squads.operationFailed",
} as const satisfies ErrorTable;

type CommandOptions<Type extends SquadCommandType> = Parameters<
  typeof useMutation<SquadCommand<Type>, SquadCommandResult<Type>>
>[1];

/** Reloads after a failure too: a command of several steps may have done some of them. */
export function useSquadCommand<Type extends SquadCommandType>(options: CommandOptions<Type>) {
  const { execute } = useSquads();
  return useMutation(
    (command: SquadCommand<Type>) => execute(command as SquadCommand) as Promise<SquadCommandResult<Type>>,
    { invalidates: [[SQUADS]], errors: squadErrors, ...options },
  );
}
