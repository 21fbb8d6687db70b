import { linkSync, readFileSync, rmSync, statSync } from "node:fs";
import path from "node:path";
import {
  isWorkbenchOwnerScope,
  sameWorkbenchOwner,
  workbenchOwnerKey,
  type WorkbenchOwnerScope,
} from "@corvane/client-sdk/identity/sessionScope.ts";
import { isRecord } from "@corvane/client-sdk/validation/values.ts";
import { workbenchOwnerDirectory } from "../../../../main/identity/ownerAccess.ts";
import {
  createFile,
  flushDirectory,
  hasCode,
  makeDirectory,
  temporaryName,
  unlessMissing,
} from "../../../files/durable.ts";
import { reportFailure, type FailureReport } from "../folder.ts";
import { legacySnapshotName } from "./names.ts";

/**
 * Conversations from before there were owners lie in one folder for all. The first owner who comes across
 * one claims it for good, in a file that stays. The conversation's own files there go when it is deleted.
 */

const CLAIMS = "legacy-owner-claims-v1";
export const CLAIM_INVALID = "WORKBENCH_SESSION_LEGACY_CLAIM_INVALID";

export const claimPath = (root: string, sessionId: string) =>
  path.join(root, CLAIMS, legacySnapshotName(sessionId));
/** Beside the claim of a conversation that its owner has deleted. */
const deletionPath = (root: string, sessionId: string) => `${claimPath(root, sessionId)}.deleted`;

/** Whole or not at all, for half a claim would keep everybody from the conversation. */
function createIfMissing(file: string, text: string): boolean {
  const [temporary, bytes] = [temporaryName(file), Buffer.from(text)];
  makeDirectory(path.dirname(file));
  createFile(temporary, bytes);
  try {
    linkSync(temporary, file);
  } catch (failure) {
    if (hasCode(failure, "EEXIST")) return false;
    // Not every disk knows links.
    createFile(file, bytes);
  } finally {
    rmSync(temporary);
  }
  flushDirectory(path.dirname(file));
  return true;
}

/** Who has claimed the conversation; a damaged claim is somebody's, and nobody knows whose. */
export function readRootLegacyClaim(
  root: string,
  sessionId: string,
  report: FailureReport,
): WorkbenchOwnerScope | "unknown" | undefined {
  try {
    const text = unlessMissing(() => readFileSync(claimPath(root, sessionId), "utf8"));
    if (text === undefined) return undefined;
    const claim: unknown = JSON.parse(text);
    if (isRecord(claim) && claim.version === 1 && isWorkbenchOwnerScope(claim.owner)) {
      if (claim.ownerKey === workbenchOwnerKey(claim.owner)) return claim.owner;
    }
    throw new Error(CLAIM_INVALID);
  } catch (failure) {
    reportFailure(report, CLAIM_INVALID, sessionId, failure);
    return "unknown";
  }
}

export const isClaimOf = (claim: ReturnType<typeof readRootLegacyClaim>, owner: WorkbenchOwnerScope) =>
  claim !== "unknown" && sameWorkbenchOwner(claim, owner);

/** Whether the conversation is this owner's, since now or before. */
export function claimRootLegacySession(
  root: string,
  sessionId: string,
  owner: WorkbenchOwnerScope,
  report: FailureReport,
): boolean {
  const claim = JSON.stringify({ version: 1, owner, ownerKey: workbenchOwnerKey(owner) });
  return (
    createIfMissing(claimPath(root, sessionId), claim) ||
    isClaimOf(readRootLegacyClaim(root, sessionId, report), owner)
  );
}

/** Whether a file of the common folder was written after its conversation was claimed. */
export const isNewerThanClaim = (root: string, sessionId: string, file: string): boolean =>
  statSync(file).mtimeMs >= statSync(claimPath(root, sessionId)).mtimeMs;

export const isDeletedLegacySession = (root: string, sessionId: string): boolean =>
  unlessMissing(() => statSync(deletionPath(root, sessionId))) !== undefined;

/**
 * Keeps a conversation that an owner's store deletes from coming back out of the common folder. Gives that
 * folder, if the owner has the conversation from there.
 */
export function rememberDeletion(
  storeRoot: string,
  sessionId: string,
  report: FailureReport,
): string | undefined {
  const root = path.dirname(path.dirname(storeRoot));
  const claim = readRootLegacyClaim(root, sessionId, report);
  if (!claim || claim === "unknown" || workbenchOwnerDirectory(root, claim) !== storeRoot) return undefined;
  createIfMissing(deletionPath(root, sessionId), "");
  return root;
}
