import { copyFile, readFile } from "node:fs/promises";
import path from "node:path";
import {
  isWorkbenchOwnerScope,
  sameWorkbenchOwner,
  workbenchOwnerKey,
  type WorkbenchOwnerScope,
} from "@corvane/client-sdk/sessionScope.ts";
import { isRecord } from "@corvane/client-sdk/values.ts";
import type { StoredWorkbenchSession } from "../../../shared/workbench/sessions.ts";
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

export interface ContextRecoveryOptions {
  /** With its complete history. */
  readonly session: StoredWorkbenchSession;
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

async function hasLegacyClaim({
  session,
  owner,
  legacyClaimRoots,
}: ContextRecoveryOptions): Promise<boolean> {
  for (const root of legacyClaimRoots) {
    const file = claimPath(root, session.id);
    if (!(await regularFile(file))) continue;
    const claim: unknown = JSON.parse(await readFile(file, "utf8"));
    if (!isRecord(claim) || claim.version !== 1 || claim.ownerKey !== workbenchOwnerKey(owner)) continue;
    if (isWorkbenchOwnerScope(claim.owner) && sameWorkbenchOwner(claim.owner, owner)) return true;
  }
  return false;
}

type Found = { readonly id: string } | { readonly rebuildFrom: StoredWorkbenchSession };

async function findLegacy(options: ContextRecoveryOptions, sessions: string, id: string): Promise<Found> {
  const { session, owner, legacySessionRoots } = options;
  let rebuildFrom = session;
  for (const root of (await hasLegacyClaim(options)) ? legacySessionRoots : []) {
    const legacy = await findSession(root, id);
    if (!legacy) continue;
    const log = await inspectRuntime(legacy, id, session, owner);
    if (normalDirectory(log.cwd) !== normalDirectory(session.directory)) throw recoveryRequired();
    if (!coversHistory(log, session)) {
      rebuildFrom = historyAfterReset(session, log.lastResetAt);
      continue;
    }
    const own = runtimePath(sessions, session.directory, id);
    await privateDirectory(path.dirname(own));
    await copyOutputTree(outputsOf(legacy, id), outputsOf(own, id));
    await publishFile(own, (file) => copyFile(legacy, file));
    await inspectRuntime(own, id, session, owner);
    await bindRuntime(own, session, owner);
    return { id };
  }
  return { rebuildFrom };
}

async function findOwn(options: ContextRecoveryOptions, sessions: string, id: string): Promise<Found> {
  const { session, owner } = options;
  const own = await findSession(sessions, id);
  if (!own) return findLegacy(options, sessions, id);
  await verifyBinding(own, session, owner);
  const log = await inspectRuntime(own, id, session, owner);
  if (!coversHistory(log, session)) return { rebuildFrom: historyAfterReset(session, log.lastResetAt) };
  await bindRuntime(own, session, owner);
  return { id };
}

/**
 * Makes sure that the agent remembers a stored conversation before it goes on, and gives the agent
 * session to load: the conversation's own, or one whose memory was rebuilt from what the user has seen.
 */
export async function restoreWorkbenchContext(options: ContextRecoveryOptions): Promise<string> {
  const { session, owner, privateHome } = options;
  const isOwn = sameWorkbenchOwner(session.ownerScope, owner) && session.workspaceId === owner.workspaceId;
  if (!isOwn || !isAcpSessionId(session.id)) throw new Error("WORKBENCH_OWNER_SCOPE_DENIED");
  const { agenticSessionId: id } = session;
  const sessions = path.join(privateHome, "sessions");
  if (id === undefined) return recoverFromHistory(session, owner, sessions);
  if (!isAcpSessionId(id)) throw recoveryRequired();
  const found = await findOwn(options, sessions, id);
  return "id" in found ? found.id : recoverFromHistory(found.rebuildFrom, owner, sessions);
}
