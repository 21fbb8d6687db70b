import { copyFileSync, readFileSync } from "node:fs";
import path from "node:path";
import {
  isWorkbenchOwnerScope,
  sameWorkbenchOwner,
  workbenchOwnerKey,
  type WorkbenchOwnerScope,
} from "@corvane/client-sdk/identity/sessionScope.ts";
import { isRecord } from "@corvane/client-sdk/validation/values.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import { isAcpSessionId } from "../../acp/protocol.ts";
import { claimPath } from "../../workbench/store/legacy/claims.ts";
import { inspectRuntime, type RuntimeLog } from "./inspection.ts";
import {
  copyOutputTree,
  privateDirectory,
  publishFile,
  recoveryRequired,
  regularFile,
} from "./privateFiles.ts";
import { recoverFromHistory } from "./rebuiltLog.ts";
import {
  bindRuntime,
  findSession,
  normalDirectory,
  outputsOf,
  runtimePath,
  verifyBinding,
} from "./runtimeLogs.ts";

export interface ContextPlaces {
  readonly owner: WorkbenchOwnerScope;
  /** Where the agent runtime keeps what it knows for this owner. */
  readonly privateHome: string;
  /** Where older releases kept agents' logs, for all owners alike, and who has claimed which conversation. */
  readonly legacySessionRoots: readonly string[];
  readonly legacyClaimRoots: readonly string[];
}

const runtimeKinds = new Set(["agent-message", "tool", "plan", "thought"]);

/** Whether the agent remembers all that the user has seen; that there is a log proves nothing. */
function coversHistory(log: RuntimeLog, { history }: StoredWorkbenchSession): boolean {
  const firstWork = history.find(({ kind }) => runtimeKinds.has(kind))?.at ?? Infinity;
  const coversStart =
    log.recovered ||
    log.lastResetAt !== -Infinity ||
    (log.firstTaskAt !== Infinity && log.firstTaskAt <= firstWork);
  const request = history.findLast(({ kind }) => kind === "user-message");
  const coversRequest =
    !request ||
    log.recoveredThroughSequence >= request.sequence ||
    Math.max(log.lastTaskAt, log.lastResetAt) >= request.at;
  return coversStart && coversRequest;
}

/** What the user has the agent forget must not come back. */
function historyAfterReset(session: StoredWorkbenchSession, resetAt: number): StoredWorkbenchSession {
  if (!Number.isFinite(resetAt)) return session;
  const request = session.history.findLast(({ kind, at }) => kind === "user-message" && at <= resetAt);
  const history = session.history.filter(({ sequence, at }) =>
    request ? sequence >= request.sequence : at > resetAt,
  );
  return { ...session, history };
}

function hasLegacyClaim({ id }: StoredWorkbenchSession, { owner, legacyClaimRoots }: ContextPlaces): boolean {
  return legacyClaimRoots.some((root) => {
    const file = claimPath(root, id);
    if (!regularFile(file)) return false;
    const claim: unknown = JSON.parse(readFileSync(file, "utf8"));
    if (!isRecord(claim) || claim.version !== 1 || claim.ownerKey !== workbenchOwnerKey(owner)) return false;
    return isWorkbenchOwnerScope(claim.owner) && sameWorkbenchOwner(claim.owner, owner);
  });
}

type Found = { readonly id: string } | { readonly rebuildFrom: StoredWorkbenchSession };

function findLegacy(
  session: StoredWorkbenchSession,
  places: ContextPlaces,
  sessions: string,
  id: string,
): Found {
  const { owner, legacySessionRoots } = places;
  let rebuildFrom = session;
  for (const root of hasLegacyClaim(session, places) ? legacySessionRoots : []) {
    const legacy = findSession(root, id);
    if (legacy === undefined) continue;
    const log = inspectRuntime(legacy, id, session, owner);
    if (normalDirectory(log.cwd) !== normalDirectory(session.directory)) throw recoveryRequired();
    if (!coversHistory(log, session)) {
      rebuildFrom = historyAfterReset(session, log.lastResetAt);
      continue;
    }
    const own = runtimePath(sessions, session.directory, id);
    privateDirectory(path.dirname(own));
    copyOutputTree(outputsOf(legacy, id), outputsOf(own, id));
    publishFile(own, (file) => copyFileSync(legacy, file));
    inspectRuntime(own, id, session, owner);
    bindRuntime(own, session, owner);
    return { id };
  }
  return { rebuildFrom };
}

function findOwn(
  session: StoredWorkbenchSession,
  places: ContextPlaces,
  sessions: string,
  id: string,
): Found {
  const { owner } = places;
  const own = findSession(sessions, id);
  if (own === undefined) return findLegacy(session, places, sessions, id);
  verifyBinding(own, session, owner);
  const log = inspectRuntime(own, id, session, owner);
  // Also a log that is about to be replaced: deleting the conversation finds it by its binding.
  bindRuntime(own, session, owner);
  // The runtime looks for it only where the conversation works now, which may be another directory.
  const isInPlace = own === runtimePath(sessions, session.directory, id);
  if (!isInPlace || !coversHistory(log, session)) {
    return { rebuildFrom: historyAfterReset(session, log.lastResetAt) };
  }
  return { id };
}

/**
 * Makes sure that the agent remembers a stored conversation before it goes on, and gives the agent
 * session to load: the conversation's own, or one whose memory was rebuilt from what the user has seen.
 */
export function recoverContext(session: StoredWorkbenchSession, places: ContextPlaces): string {
  const { owner, privateHome } = places;
  const isOwn = sameWorkbenchOwner(session.ownerScope, owner) && session.workspaceId === owner.workspaceId;
  if (!isOwn || !isAcpSessionId(session.id)) throw new Error("WORKBENCH_OWNER_SCOPE_DENIED");
  const { agenticSessionId: id } = session;
  const sessions = path.join(privateHome, "sessions");
  if (id === undefined) return recoverFromHistory(session, owner, sessions);
  if (!isAcpSessionId(id)) throw recoveryRequired();
  const found = findOwn(session, places, sessions, id);
  return "id" in found ? found.id : recoverFromHistory(found.rebuildFrom, owner, sessions);
}
