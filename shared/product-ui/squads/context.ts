/*
 * Connects the squad screens to their surroundings: a context supplies the API and navigation, and
 * a shared hook runs squad commands through it. Components call `useSquads` for what they need,
 * while `useSquadCommand` adds the common error texts and the reload of the squad queries.
 */
import type { AgentEditorOptions } from "@corvane/client-sdk/agents/pageData.ts";
import type {
  SquadCommand,
  SquadCommandResult,
  SquadCommandType,
} from "@corvane/client-sdk/squads/commands.ts";
import { createContext, use, type ReactNode } from "react";
import type { InWorkspace } from "../../../src/shared/ipc/contract.ts";
import type { squadsRequests } from "../../../src/shared/squads/requests.ts";
import type { ErrorTable } from "../data/errorMessage.ts";
import { useMutation } from "../data/useMutation.ts";

/** The first part of every query key of these screens. */
export const SQUADS = "squads";

export interface SquadsScreen {
  readonly api: InWorkspace<typeof squadsRequests>;
  readonly canCreate: boolean;
  readonly loadAgentEditorOptions: () => Promise<AgentEditorOptions>;
  readonly openSquad: (squadId: string) => void;
  /** A worker's own page, shown in place. It calls `onLeave` when it has nothing to show any more. */
  readonly renderWorkerDetail: (route: string, onLeave: () => void) => ReactNode;
}

export const SquadsContext = createContext<SquadsScreen | undefined>(undefined);

/**
 * Throws when no provider is above the component, so callers get a complete screen object and need
 * no check of their own.
 */
export function useSquads(): SquadsScreen {
  const screen = use(SquadsContext);
  if (!screen) throw new Error("SQUADS_PROVIDER_MISSING");
  return screen;
}

/**
 * Maps error codes to translation keys. Several codes may share a text, as the two for too many
 * members do; a code not listed gets `fallback`.
 */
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

/**
 * Taken from `useMutation` itself, so the options stay in step with it, and callbacks see the
 * command and result of the given type.
 */
type CommandOptions<Type extends SquadCommandType> = Parameters<
  typeof useMutation<SquadCommand<Type>, SquadCommandResult<Type>>
>[1];

/** Reloads after a failure too: a command of several steps may have done some of them. */
export function useSquadCommand<Type extends SquadCommandType>(options: CommandOptions<Type>) {
  // `options` is spread last, so a caller's `errors` or `invalidates` replaces the default whole
  // and is not merged with it. The casts are needed because `execute` is called with the general
  // command type, which loses the link between one command type and its result.
  const { api } = useSquads();
  return useMutation(
    (command: SquadCommand<Type>) =>
      api.execute(command as SquadCommand) as Promise<SquadCommandResult<Type>>,
    { invalidates: [[SQUADS]], errors: squadErrors, ...options },
  );
}
