import { readFileSync, statSync } from "node:fs";
import path from "node:path";
import {
  isWorkbenchOwnerScope,
  sameWorkbenchOwner,
  workbenchOwnerKey,
  type WorkbenchOwnerScope,
} from "@corvane/client-sdk/sessionScope.ts";
import { isRecord } from "@corvane/client-sdk/values.ts";
import { workbenchOwnerDirectory } from "../../../../main/identity/ownerAccess.ts";
import { createFile, flushDirectory, hasCode, makeDirectory, unlessMissing } from "../../../files/durable.ts";
import { reportFailure, type FailureReport } from "../folder.ts";
import { legacySnapshotName } from "./names.ts";

/**
 * Conversations from before there were owners lie in one folder for all. The first owner who comes across
 * one claims it for good, in a file that stays: the conversation's own files there are never touched.
 */

const CLAIMS = "legacy-owner-claims-v1";
const CLAIM_INVALID = "WORKBENCH_SESSION_LEGACY_CLAIM_INVALID";

const claimPath = (root: string, sessionId: string) => path.join(root, CLAIMS, legacySnapshotName(sessionId));
/** Beside the claim of a conversation that its owner has deleted. */
const deletionPath = (root: string, sessionId: string) => `${claimPath(root, sessionId)}.deleted`;

function createIfMissing(file: string, text: string): boolean {
  makeDirectory(path.dirname(file));
  try {
    createFile(file, Buffer.from(text));
  } catch (failure) {
    if (hasCode(failure, "EEXIST")) return false;
    throw failure;
  }
  flushDirectory(path.dirname(file));
  return true;
}

export function readRootLegacyClaim(
  root: string,
  sessionId: string,
  report: FailureReport,
): WorkbenchOwnerScope | undefined {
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
    throw new Error(CLAIM_INVALID, { cause: failure });
  }
}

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
    sameWorkbenchOwner(readRootLegacyClaim(root, sessionId, report), owner)
  );
}

export const isDeletedLegacySession = (root: string, sessionId: string): boolean =>
  unlessMissing(() => statSync(deletionPath(root, sessionId))) !== undefined;

/** Keeps a conversation that an owner's store deletes from coming back out of the common folder. */
export function rememberDeletion(storeRoot: string, sessionId: string, report: FailureReport): void {
  const root = path.dirname(path.dirname(storeRoot));
  const owner = readRootLegacyClaim(root, sessionId, report);
  if (owner && workbenchOwnerDirectory(root, owner) === storeRoot) {
    createIfMissing(deletionPath(root, sessionId), "");
  }
}
