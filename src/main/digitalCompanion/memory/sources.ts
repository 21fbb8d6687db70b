/*
 * Answers the three source-sync operations with one state combined from the cloud's and the
 * computer's. Reading and importing end in a fresh combined read. Advancing first compares the
 * caller's version with the present one, then moves the computer, or the cloud once the computer
 * is complete. After a failure of the cloud the cloud goes first, and the computer may follow in
 * the same call.
 */
import { combineCompanionMemorySourceSyncStates } from "@corvane/client-sdk/digitalCompanion/memory/history.ts";
import type {
  CompanionMemoryOperation,
  CompanionMemoryRequest,
} from "@corvane/client-sdk/digitalCompanion/memory/requests.ts";
import {
  parseMemorySourceSyncState,
  type MemorySourceSyncState,
} from "@corvane/client-sdk/digitalCompanion/memoryResponses.ts";
import type { Locale } from "@corvane/localization/locales.ts";
import type { WorkspaceScope } from "../../identity/workspaceScope.ts";

/** Learns from what only this computer has. */
export interface LocalMemorySources {
  state(workspaceId: string, actorId: string, locale: Locale): Promise<MemorySourceSyncState>;
  advance(
    workspaceId: string,
    actorId: string,
    locale: Locale,
    version: string,
    isRetry: boolean,
  ): Promise<unknown>;
  learningTransition?(workspaceId: string, actorId: string, enabled: boolean): Promise<void>;
}

type SourceRequest = CompanionMemoryOperation<
  "source-sync-state" | "source-sync-import" | "source-sync-advance"
>;

export const isSourceRequest = (request: CompanionMemoryRequest): request is SourceRequest =>
  request.operation.startsWith("source-sync-");

/** Trying again can't help with a document that nobody can read. */
const UNREADABLE = ["MEMORY_SOURCE_FORMAT_UNSUPPORTED", "MEMORY_SOURCE_ENCODING_UNSUPPORTED"];

/**
 * An unreadable document's error code doesn't count as a failure by itself, but a blocked phase or
 * a failed source does, whatever the code.
 */
const hasFailed = ({ phase, failedSourceCount, errorCode }: MemorySourceSyncState) =>
  phase === "blocked" || failedSourceCount > 0 || (errorCode !== "" && !UNREADABLE.includes(errorCode));

/** Answers for the control plane and this computer together. Each advance is one step on one of the two. */
export async function companionMemorySources(
  sources: LocalMemorySources,
  { workspaceId, actorId, verify }: Pick<WorkspaceScope, "workspaceId" | "actorId" | "verify">,
  requestCloud: (request: SourceRequest) => Promise<unknown>,
  request: SourceRequest,
): Promise<MemorySourceSyncState> {
  const { locale } = request;
  // The scope is verified after the wait, so an answer that arrives once it no longer holds is
  // dropped.
  const ask = async (each: SourceRequest) => {
    const answer = await requestCloud(each);
    await verify();
    return answer;
  };
  // An answer passed in serves as the cloud's state and saves a request; without one the state is
  // asked for again.
  const read = async (answer?: unknown) => {
    const server = parseMemorySourceSyncState(
      answer ?? (await ask({ operation: "source-sync-state", locale })),
    );
    const local = parseMemorySourceSyncState(await sources.state(workspaceId, actorId, locale));
    await verify();
    return { server, local, combined: combineCompanionMemorySourceSyncStates(server, local) };
  };
  if (request.operation === "source-sync-state") return (await read()).combined;
  if (request.operation === "source-sync-import") return (await read(await ask(request))).combined;

  let states = await read();
  if (states.combined.version !== request.version) throw new Error("COMPANION_MEMORY_SOURCE_SYNC_CHANGED");
  if (!states.combined.learningEnabled) return (await read()).combined;
  // The caller's version covers both sides, so the cloud gets its own part, taken from the states
  // at the time of the call.
  const advanceCloud = () => ask({ ...request, version: states.server.version });
  // Settled before the cloud's step: a blocked cloud that recovers below still makes the
  // computer's step a retry.
  const isRetry = hasFailed(states.combined);
  let answer: unknown;
  if (isRetry && hasFailed(states.server)) {
    answer = await advanceCloud();
    states = await read(answer);
  }
  // A cloud that still fails after its retry ends the call here, without a step on the computer.
  if (!hasFailed(states.server)) {
    if (states.local.phase !== "complete") {
      await sources.advance(workspaceId, actorId, locale, states.local.version, isRetry);
      // What was learnt here has changed the cloud's memory.
      answer = undefined;
    } else answer ??= await advanceCloud();
  }
  return (await read(answer)).combined;
}
