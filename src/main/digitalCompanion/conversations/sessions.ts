import { isWorkspaceModelProvider } from "@corvane/client-sdk/modelProviders/chatProviders.ts";
import { isIdentifier } from "@corvane/client-sdk/validation/values.ts";
import type { WorkbenchModelSelection } from "@corvane/client-sdk/workbench/models.ts";
import {
  TRANSIENT_WORKBENCH_SESSION_STATES,
  type StoredWorkbenchSession,
  type WorkbenchSessionState,
} from "@corvane/client-sdk/workbench/sessions.ts";
import type { WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import { normalizeSingleLine } from "../profile.ts";
import type { StoredDigitalCompanion } from "../record.ts";

/** How the companion's conversations are told from the workbench's and from other members'. */

export function requireScopeIdentifier(value: string, code: string): string {
  if (!isIdentifier(value)) throw new Error(code);
  return value;
}

/** The grant for the companion's directory, which all workspaces of a member share. */
export const companionDirectoryBookmark = ({
  tenantId,
  actorId,
}: Pick<WorkbenchOwnerScope, "tenantId" | "actorId">): string => `digital-companion:${tenantId}:${actorId}`;

export const isCompanionSessionForScope = (
  session: StoredWorkbenchSession,
  scope: WorkbenchOwnerScope,
): boolean =>
  session.experience === "digital-companion" &&
  session.workspaceId === scope.workspaceId &&
  session.directoryBookmark === companionDirectoryBookmark(scope);

export function requireCompanionSession(
  session: StoredWorkbenchSession,
  scope: WorkbenchOwnerScope,
): StoredWorkbenchSession {
  if (!isCompanionSessionForScope(session, scope)) throw new Error("DIGITAL_COMPANION_SESSION_SCOPE_DENIED");
  return session;
}

/** A session that the companion may learn from: its own, or one of the member's workbench. */
export function requireMemorySession(
  session: StoredWorkbenchSession,
  scope: WorkbenchOwnerScope,
): StoredWorkbenchSession {
  const { workspaceId, ownerScope: owner, experience = "workbench" } = session;
  const isOwn =
    workspaceId === scope.workspaceId &&
    (!owner ||
      (owner.tenantId === scope.tenantId &&
        owner.actorId === scope.actorId &&
        owner.workspaceId === scope.workspaceId));
  if (!isOwn || (experience !== "workbench" && !isCompanionSessionForScope(session, scope)))
    throw new Error("DIGITAL_COMPANION_SESSION_SCOPE_DENIED");
  return session;
}

/** Nothing of the session goes on by itself. */
export const TERMINAL_SESSION_STATES: ReadonlySet<WorkbenchSessionState> = new Set([
  "completed",
  "completed_degraded",
  "failed",
  "cancelled",
  "usage_limited",
  "budget_limited",
]);

export const isActiveCompanionSession = ({ state }: StoredWorkbenchSession): boolean =>
  TRANSIENT_WORKBENCH_SESSION_STATES.has(state);

export const isMissingWorkbenchSession = (failure: unknown): boolean =>
  failure instanceof Error &&
  /WORKBENCH_SESSION_NOT_FOUND|WORKBENCH_RESUME_SCOPE_DENIED|DIRECTORY_UNAVAILABLE/.test(failure.message);

/** The conversations of the home page and about to-dos, which the chat window never shows. */
export const embeddedCompanionSessionIds = ({
  homeSessions,
  todoSessions,
}: StoredDigitalCompanion): ReadonlySet<string> =>
  new Set([...Object.values(homeSessions), ...Object.values(todoSessions)]);

const MODEL_INVALID = "DIGITAL_COMPANION_MODEL_INVALID";

export function normalizeModelSelection(selection: {
  readonly provider: string;
  readonly model: string;
}): WorkbenchModelSelection {
  const provider = selection.provider.trim().toUpperCase();
  if (!isWorkspaceModelProvider(provider)) throw new Error(MODEL_INVALID);
  return { provider, model: normalizeSingleLine(selection.model, 300, MODEL_INVALID) };
}

/** A name that every system accepts for a file. */
export const safeFileName = (name: string): string =>
  name
    .replace(/[\\/:*?"<>|]/g, "-")
    .replace(/\s+/g, " ")
    .trim()
    .slice(0, 80) || "digital-companion";
