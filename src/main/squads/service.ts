import type { DirectoryQuery } from "@corvane/client-sdk/agents/directory.ts";
import type { PermissionGrant } from "@corvane/client-sdk/agents/permissions.ts";
import type { ControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import type {
  SquadCommand,
  SquadCommandResult,
  SquadCommandType,
} from "@corvane/client-sdk/squads/commands.ts";
import { loadSquadsRouteStateWithClient } from "@corvane/client-sdk/squads/loaders.ts";
import type { SquadDirectoryPage, SquadsRouteState } from "@corvane/client-sdk/squads/records.ts";
import { isSameId } from "@corvane/client-sdk/validation/values.ts";
import type { DesktopAgentsService } from "../agents/service.ts";
import { workspaceScope, type ScopeIdentity } from "../identity/workspaceScope.ts";
import { squadCommandHandlers, versionTag } from "./commands.ts";
import {
  ACTIVE_SQUAD_MUTATIONS,
  projectActiveSquadLocks,
  projectSquadMemberPresence,
} from "./projections.ts";
import { ID_INVALID, requireId } from "./schemas.ts";

/** The squads that conversations on this desktop are using. */
type ActiveSquadIds = (workspaceId: string) => Promise<readonly string[]>;

/** Squads live in the control plane. This adds what only the desktop knows: which of them are in use. */
export class DesktopSquadsService {
  readonly #client: ControlPlaneClient;
  readonly #agents: DesktopAgentsService;
  readonly #activeSquadIds: ActiveSquadIds;
  readonly #scope: ReturnType<typeof workspaceScope>;

  constructor(
    client: ControlPlaneClient,
    identity: ScopeIdentity,
    agents: DesktopAgentsService,
    activeSquadIds: ActiveSquadIds = async () => [],
  ) {
    this.#client = client;
    this.#agents = agents;
    this.#activeSquadIds = activeSquadIds;
    this.#scope = workspaceScope(identity, {
      invalid: ID_INVALID,
      denied: "DESKTOP_SQUAD_WORKSPACE_SCOPE_DENIED",
    });
  }

  loadPermissions(workspaceId: string, squadId: string) {
    return this.#agents.loadPermissions(workspaceId, "SQUAD", squadId);
  }

  savePermissions(workspaceId: string, squadId: string, version: number, grants: readonly PermissionGrant[]) {
    return this.#agents.savePermissions(workspaceId, "SQUAD", squadId, version, grants);
  }

  startRuntimeModelDiscovery(workspaceId: string, runtimeId: string, protocolFamily: string) {
    return this.#agents.startRuntimeModelDiscovery(workspaceId, runtimeId, protocolFamily);
  }

  getRuntimeModelDiscovery(workspaceId: string, runtimeId: string, requestId: string) {
    return this.#agents.getRuntimeModelDiscovery(workspaceId, runtimeId, requestId);
  }

  async loadDirectoryPage(workspaceId: string, query: DirectoryQuery): Promise<SquadDirectoryPage> {
    const { tenantId, bearer } = await this.#scope(workspaceId);
    const [page, activeIds] = await Promise.all([
      this.#client.querySquadDirectoryV1(tenantId, workspaceId, query, bearer),
      this.#activeSquadIds(workspaceId),
    ]);
    return { ...page, items: page.items.map((squad) => projectActiveSquadLocks(squad, activeIds)) };
  }

  async load(
    workspaceId: string,
    selectedSquadId?: string,
    includeEditorOptions = true,
  ): Promise<SquadsRouteState> {
    const scope = await this.#scope(workspaceId);
    if (selectedSquadId === undefined)
      return loadSquadsRouteStateWithClient(this.#client, scope, undefined, includeEditorOptions);
    const [state, activeIds] = await Promise.all([
      loadSquadsRouteStateWithClient(this.#client, scope, requireId(selectedSquadId), true),
      this.#activeSquadIds(workspaceId),
    ]);
    const statuses = await this.#agents.refreshStatuses(workspaceId, true, state.agents);
    const squads = state.squads.map((squad) =>
      projectActiveSquadLocks(
        projectSquadMemberPresence(squad, statuses.ok ? statuses.agents : []),
        activeIds,
      ),
    );
    return { ...state, squads, ...(squads[0] && { selected: squads[0] }) };
  }

  async loadMemberDetail(workspaceId: string, squadId: string, workerId: string, version: number) {
    const { tenantId, bearer } = await this.#scope(workspaceId);
    const member = [requireId(squadId), requireId(workerId), versionTag(version)] as const;
    return this.#client.getSquadMemberV1(tenantId, workspaceId, ...member, bearer);
  }

  /** The lock is advisory: a conversation that starts right after the check does not undo the command. */
  async execute<Type extends SquadCommandType>(
    workspaceId: string,
    command: SquadCommand<Type>,
  ): Promise<SquadCommandResult<Type>> {
    const scope = await this.#scope(workspaceId);
    if ("squadId" in command && ACTIVE_SQUAD_MUTATIONS.includes(command.type)) {
      const activeIds = await this.#activeSquadIds(workspaceId);
      if (activeIds.some((id) => isSameId(command.squadId, id)))
        throw new Error("SQUAD_CONFIGURATION_LOCKED");
    }
    return squadCommandHandlers(this.#client, this.#agents, scope)[command.type](command);
  }
}
