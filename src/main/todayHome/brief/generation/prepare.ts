/*
 * Decides who is asking for a brief and turns the page's untyped request into one that generation
 * may use. The identity is read once at the start, and later checks compare against that first
 * reading, so a switch of member or workspace during a wait ends the work. Memories are loaded
 * first because the request is authorised against them, and only then is it normalised for its
 * purpose. What comes out carries the caller along, so that later steps can go on verifying and
 * fetch tokens.
 */
import { authorizeCompanionMemoryUnderstandingRequest } from "@corvane/client-sdk/todayHome/brief/memories.ts";
import {
  normalizeTodayBriefComposeRequest,
  normalizeTodayBriefFactsComposeRequest,
  normalizeTodayBriefHarnessRequest,
  normalizeTodayBriefProfileComposeRequest,
} from "@corvane/client-sdk/todayHome/brief/request.ts";
import { isRecord } from "@corvane/client-sdk/validation/values.ts";
import type { SignedInState, SignedInWorkspace } from "../../../../shared/identity/authState.ts";
import { identityChanged } from "../../../identity/ownerAccess.ts";
import type { TodayBriefCore } from "../core.ts";

/** Memory synchronisation checks its facts one by one: a stale quote in an old one must not block a correction. */
function normalizeMemoryRequest(value: unknown) {
  // The facts are set aside, the rest is normalised as a profile request, and the facts are put
  // back just as they came. Whoever uses them has to check them.
  if (!isRecord(value) || !("facts" in value)) return normalizeTodayBriefProfileComposeRequest(value);
  const { facts, ...rest } = value;
  return { ...normalizeTodayBriefProfileComposeRequest(rest), facts };
}

const normalizers = {
  brief: normalizeTodayBriefComposeRequest,
  harness: normalizeTodayBriefHarnessRequest,
  facts: normalizeTodayBriefFactsComposeRequest,
  memory: normalizeMemoryRequest,
};

/**
 * A new key in the table above becomes a permitted purpose, and its normalizer sets the type of
 * the prepared request.
 */
type Purpose = keyof typeof normalizers;

export interface BriefCaller {
  readonly state: SignedInState;
  readonly workspace: SignedInWorkspace;
  /** Call after each wait. */
  readonly verify: () => Promise<void>;
  /** A token of this moment, for the same member. */
  readonly bearer: () => Promise<string>;
}

/**
 * Checks run from sign-in to member to workspace, each with its own error. The last uses the
 * caller's code in `denied`, and also applies when the workspace exists but is not the current
 * one.
 */
export async function identifyCaller(
  core: TodayBriefCore,
  workspaceId: string,
  expectedActorId: string,
  denied: string,
): Promise<BriefCaller> {
  const state = await core.identity.status();
  if (!state.authenticated) throw new Error("DESKTOP_AUTH_REQUIRED");
  if (state.actorId !== expectedActorId) throw identityChanged();
  const workspace = state.workspaces.find(({ id }) => id === workspaceId);
  if (!workspace || state.currentWorkspaceId !== workspaceId) throw new Error(denied);
  const verify = () => core.assertBriefIdentity(workspaceId, state, workspace.tenantId);
  return {
    state,
    workspace,
    verify,
    async bearer() {
      // Checked on both sides of the load: a switch just before or during it would otherwise hand
      // out another member's token.
      await verify();
      const token = await core.identity.loadAccessToken();
      await verify();
      return token;
    },
  };
}

/**
 * The request as it may be used: of the member who is signed in, with their own name and language, with memories that
 * are still stored, and without the contents of files.
 */
export async function prepareBriefCompose<const Name extends Purpose>(
  core: TodayBriefCore,
  workspaceId: string,
  request: unknown,
  expectedActorId: string,
  purpose: Name,
) {
  const caller = await identifyCaller(
    core,
    workspaceId,
    expectedActorId,
    "TODAY_BRIEF_WORKSPACE_SCOPE_DENIED",
  );
  const { state, workspace, verify } = caller;
  await verify();
  // Without a memory port, or without stored memories, the request is authorised against an empty
  // list.
  const { memories = "[]" } = (await core.memoryPort?.getTodayCompanionMemories(workspaceId)) ?? {};
  await verify();
  const authorized = authorizeCompanionMemoryUnderstandingRequest(request, memories, workspaceId);
  const normalized = normalizers[purpose](authorized) as ReturnType<(typeof normalizers)[Name]>;
  const { locale, input } = normalized;
  // A page still showing the former language counts as a changed identity.
  if (locale !== state.locale) throw identityChanged();
  const files = input.files ?? [];
  // Only files that bring content need the local check; names alone pass. Content without a local
  // file port is refused.
  if (files.some((file) => "content" in file && file.content !== undefined)) {
    if (!core.localFiles) throw new Error("HOME_FOLDER_CONTENT_SCOPE_DENIED");
    const owner = { tenantId: workspace.tenantId, workspaceId, actorId: expectedActorId };
    await core.localFiles.verifyBriefFiles(owner, files as never);
    await verify();
  }
  await verify();
  // The account name comes from the signed-in state and replaces whatever the request said.
  return {
    ...caller,
    request: { ...normalized, input: { ...input, accountName: state.displayName } },
    memories,
  };
}
