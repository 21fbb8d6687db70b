/*
 * Joins the control plane's squads with what this desktop knows. A method that calls the control
 * plane itself first resolves the workspace's scope, which yields the api to use or rejects.
 * Directory pages and single squads then run through the projections, which hide locked actions,
 * and execute checks the same list of active ids before a handler runs, so a hidden command is
 * also refused. Permissions and model discovery go to the agents service.
 */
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
  readonly #agents: DesktopAgentsService;
  readonly #activeSquadIds: ActiveSquadIds;
  readonly #scope;

  /**
   * Without activeSquadIds no squad counts as in use, so nothing is ever locked.
   */
  constructor(
    client: ControlPlaneClient,
    identity: ScopeIdentity,
    agents: DesktopAgentsService,
    activeSquadIds: ActiveSquadIds = async () => [],
  ) {
    this.#agents = agents;
    this.#activeSquadIds = activeSquadIds;
    const rules = { invalid: ID_INVALID, denied: "DESKTOP_SQUAD_WORKSPACE_SCOPE_DENIED" };
    this.#scope = workspaceScope(identity, rules, client);
  }

  loadPermissions(workspaceId: string, squadId: string) {
    return this.#agents.loadPermissions(workspaceId, "SQUAD", squadId);
  }

  /**
   * Not stopped by the lock: MANAGE_PERMISSIONS stays allowed while a conversation is using the
   * squad.
   */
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
    const { api } = await this.#scope(workspaceId);
    // Neither read needs the other, so they run together. If one fails, the whole page fails.
    const [page, activeIds] = await Promise.all([
      api.querySquadDirectoryV1(query),
      this.#activeSquadIds(workspaceId),
    ]);
    return { ...page, items: page.items.map((squad) => projectActiveSquadLocks(squad, activeIds)) };
  }

  async load(
    workspaceId: string,
    selectedSquadId?: string,
    includeEditorOptions = true,
  ): Promise<SquadsRouteState> {
    const { api, actorId } = await this.#scope(workspaceId);
    // Without an id the state goes back as it was loaded, with no locks and no presence worked
    // into it.
    if (selectedSquadId === undefined)
      return loadSquadsRouteStateWithClient(api, actorId, undefined, includeEditorOptions);
    const [state, activeIds] = await Promise.all([
      loadSquadsRouteStateWithClient(api, actorId, requireId(selectedSquadId), true),
      this.#activeSquadIds(workspaceId),
    ]);
    // Has to wait for the state, because it takes the agents from there. If the refresh reports
    // failure, the empty list below makes each member keep the presence it came with.
    const statuses = await this.#agents.refreshStatuses(workspaceId, true, state.agents);
    const squads = state.squads.map((squad) =>
      projectActiveSquadLocks(
        projectSquadMemberPresence(squad, statuses.ok ? statuses.agents : []),
        activeIds,
      ),
    );
    // The projected squad replaces selected as well, or the page would get one copy with the locks
    // and one without. With no squads the spread adds nothing.
    return { ...state, squads, ...(squads[0] && { selected: squads[0] }) };
  }

  async loadMemberDetail(workspaceId: string, squadId: string, workerId: string, version: number) {
    const { api } = await this.#scope(workspaceId);
    return api.getSquadMemberV1(requireId(squadId), requireId(workerId), versionTag(version));
  }

  /** The lock is advisory: a conversation that starts right after the check does not undo the command. */
  async execute<Type extends SquadCommandType>(
    workspaceId: string,
    command: SquadCommand<Type>,
  ): Promise<SquadCommandResult<Type>> {
    const { api } = await this.#scope(workspaceId);
    // Only commands in the list pay for the lookup. CREATE names no squad, and DELETE names one
    // but isn't listed, so both go straight on.
    if ("squadId" in command && ACTIVE_SQUAD_MUTATIONS.includes(command.type)) {
      const activeIds = await this.#activeSquadIds(workspaceId);
      // Comes before the handler is called, so a refused command writes nothing.
      if (activeIds.some((id) => isSameId(command.squadId, id)))
        throw new Error("SQUAD_CONFIGURATION_LOCKED");
    }
    return squadCommandHandlers(api, this.#agents, workspaceId)[command.type](command);
  }
}
