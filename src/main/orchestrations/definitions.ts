/*
 * Reads, edits, validates and publishes orchestration definitions. Reads and validation open the
 * workspace with context, while everything that changes a definition goes through accessContext.
 * Single edits and publishing first fetch the current definition and send its version along with
 * the change; a batch brings the version its caller expects instead. Apart from the batch result,
 * answers are checked or parsed here before they are returned. loadRuns is shared with the product
 * detail in collection.ts, which uses it to check a run id.
 */
import type { NamedInput } from "../../shared/ipc/contract.ts";
import type { orchestrationsRequests } from "../../shared/orchestrations/requests.ts";
import { setImmediate } from "node:timers/promises";
import { COMMAND_INVALID, graphCommand } from "@corvane/client-sdk/orchestrations/commandRules.ts";
import {
  MAX_BATCH_COMMANDS,
  type OrchestrationGraphCommand,
} from "@corvane/client-sdk/orchestrations/graphCommands.ts";
import { DESKTOP_ORCHESTRATION_COMPONENTS } from "@corvane/client-sdk/orchestrations/components/registry.ts";
import type { OrchestrationDefinition } from "@corvane/client-sdk/orchestrations/graph.ts";
import type { GraphBatchResult, PublishResult } from "@corvane/client-sdk/orchestrations/productRecords.ts";
import {
  invalidResponse,
  parseOrchestrationDefinition,
  parseOrchestrationRun,
  parseOrchestrationValidation,
  type OrchestrationRun,
} from "@corvane/client-sdk/orchestrations/records.ts";
import {
  ORCHESTRATION_RESPONSE_INVALID,
  orchestrationDescription,
  orchestrationName,
} from "@corvane/client-sdk/orchestrations/recordRules.ts";
import { requireMerged } from "@corvane/client-sdk/validation/mergeEdit.ts";
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import { isCount, isRecord, isString } from "@corvane/client-sdk/validation/values.ts";
import type { OrchestrationDetail, OrchestrationListSnapshot } from "../../shared/orchestrations/requests.ts";
import type { WorkspaceApiScope } from "../identity/workspaceScope.ts";
import {
  canManage,
  requireOrchestrationId,
  requireUuid,
  strongVersion,
  withEncodedErrors,
  type OrchestrationScope,
} from "./scope.ts";

/**
 * Upper bounds for one answer, both inclusive: 500 definitions pass, while 501 make the whole
 * answer invalid. Nothing is cut short, so a page never shows a partial list as if it were
 * complete.
 */
const MAX_DEFINITIONS = 500;
const MAX_RUNS = 1000;

/**
 * Built once, since a sort calls compare many times and creating a collator is costly. It orders
 * names by Chinese rules.
 */
const names = new Intl.Collator("zh-CN");

/** Compared as text, as the control plane writes them all alike. */
const latestFirst = (one: { readonly updatedAt: string }, other: { readonly updatedAt: string }) =>
  Number(one.updatedAt < other.updatedAt) - Number(one.updatedAt > other.updatedAt);

/**
 * Checks only the outer shape. The elements stay unknown, and callers must parse each one before
 * use.
 */
function requireRecords(answer: unknown, max: number): readonly unknown[] {
  if (!Array.isArray(answer) || answer.length > max) throw invalidResponse();
  return answer;
}

/**
 * A set drops repeats, so the ids a, b, a give size 2 against length 3 and the answer is refused.
 * An empty list passes.
 */
function requireUniqueIds(records: readonly { readonly id: string }[]): void {
  if (new Set(records.map(({ id }) => id)).size !== records.length) throw invalidResponse();
}

/** The texts that a page gives a definition, trimmed. */
export const definitionBasics = (name: string, description: string) => ({
  name: parse(orchestrationName, name, ORCHESTRATION_RESPONSE_INVALID),
  description: parse(orchestrationDescription, description, ORCHESTRATION_RESPONSE_INVALID),
});

export async function loadRuns(
  { api }: WorkspaceApiScope,
  orchestrationId: string,
): Promise<OrchestrationRun[]> {
  // The limit applies to the raw answer, before the filter below, so runs that are later dropped
  // count towards it.
  const answer = requireRecords(await api.listOrchestrationRunsV1(orchestrationId), MAX_RUNS);
  // Parsing comes before filtering, because orchestrationId can be relied on only in a parsed run.
  // One malformed record therefore fails the whole load, even if it belongs to another
  // orchestration.
  return answer.map(parseOrchestrationRun).filter((run) => run.orchestrationId === orchestrationId);
}

function readPublication(answer: unknown): PublishResult {
  if (!isRecord(answer)) throw invalidResponse();
  // Turns null into undefined, so an absent webhook and a null one both give the empty result.
  const webhook = answer["webhook"] ?? undefined;
  if (webhook === undefined) return {};
  if (!isRecord(webhook)) throw invalidResponse();
  const { triggerId, created, secret } = webhook;
  // The call checks the value at run time but does not narrow its type, hence the cast below.
  requireUuid(triggerId, ORCHESTRATION_RESPONSE_INVALID);
  // Only a literal true counts as created; any other value becomes false. The secret key is
  // present only for a string with content, because spreading false adds nothing.
  return {
    webhook: {
      triggerId: triggerId as string,
      created: created === true,
      ...(isString(secret) && secret !== "" && { secret }),
    },
  };
}

export function definitionOperations({ context, accessContext, current }: OrchestrationScope) {
  return {
    async load(workspaceId: string): Promise<OrchestrationListSnapshot> {
      const scope = await context(workspaceId);
      const answer = requireRecords(await scope.api.listOrchestrationsV1(), MAX_DEFINITIONS);
      const definitions: OrchestrationDefinition[] = [];
      for (const each of answer) {
        definitions.push(parseOrchestrationDefinition(each, scope));
        // Checking hundreds of large graphs in one go would hold up everything else.
        await setImmediate();
      }
      // One repeated id rejects the whole list, so pages can use the id as a key.
      requireUniqueIds(definitions);
      // The newest change comes first, and names decide only between equal times. For updatedAt
      // texts "b" and "a", latestFirst gives 0 - 1 = -1, which puts "b" ahead; equal texts give 0,
      // and || moves on to the names.
      return {
        actorId: scope.actorId,
        canManage: canManage(scope.role),
        definitions: definitions.toSorted(
          (one, other) => latestFirst(one, other) || names.compare(one.name, other.name),
        ),
        components: DESKTOP_ORCHESTRATION_COMPONENTS,
      };
    },

    async detail(workspaceId: string, orchestrationId: string): Promise<OrchestrationDetail> {
      requireOrchestrationId(orchestrationId);
      const scope = await context(workspaceId);
      // The three reads do not depend on each other, so they run side by side, and the first
      // failure rejects the detail. The verdict is passed on whether valid or not; only publish
      // acts on it.
      const [definition, runs, validation] = await Promise.all([
        current(scope, orchestrationId),
        loadRuns(scope, orchestrationId),
        scope.api.validateOrchestrationGraphV1(orchestrationId),
      ]);
      // Checked here because loadRuns does not look for repeated ids itself.
      requireUniqueIds(runs);
      return {
        definition,
        runs: runs.toSorted(latestFirst),
        validation: parseOrchestrationValidation(validation),
      };
    },

    async create(workspaceId: string, name: string, description: string): Promise<OrchestrationDefinition> {
      const scope = await accessContext(workspaceId);
      const created = await scope.api.createOrchestrationV1(definitionBasics(name, description));
      return parseOrchestrationDefinition(created, scope);
    },

    async update(
      workspaceId: string,
      orchestrationId: string,
      name: string,
      description: string,
      seen?: { readonly name: string; readonly description: string },
    ): Promise<OrchestrationDefinition> {
      requireOrchestrationId(orchestrationId);
      const scope = await accessContext(workspaceId);
      // Separates the version, which guards the write, from the standing texts, which serve as one
      // side of the merge below.
      const { version, ...standing } = await current(scope, orchestrationId);
      const given = definitionBasics(name, description);
      // With seen, the merge gets three sides: the texts the page started from, those it wants
      // now, and those that stand at present. The first two both go through definitionBasics, so
      // surrounding spaces alone do not look like an edit. Without seen, the given texts are sent
      // as they are.
      const updated = await scope.api.updateOrchestrationV1(
        orchestrationId,
        strongVersion(version),
        seen
          ? requireMerged(definitionBasics(seen.name, seen.description), given, {
              name: standing.name,
              description: standing.description,
            })
          : given,
      );
      return parseOrchestrationDefinition(updated, scope);
    },

    async apply(
      workspaceId: string,
      orchestrationId: string,
      command: OrchestrationGraphCommand,
    ): Promise<OrchestrationDefinition> {
      requireOrchestrationId(orchestrationId);
      const scope = await accessContext(workspaceId);
      const { version } = await current(scope, orchestrationId);
      // Built before the wrapped call, so an error from graphCommand reaches the caller without
      // passing through withEncodedErrors.
      const body = { command: graphCommand(command) };
      const changed = await withEncodedErrors(() =>
        scope.api.applyOrchestrationGraphV1(orchestrationId, strongVersion(version), body),
      );
      return parseOrchestrationDefinition(changed, scope);
    },

    // Unlike apply, this does not fetch the current definition. The caller states the version its
    // commands were made for, and that version travels in the body together with commandId.
    async applyBatch({
      workspaceId,
      orchestrationId,
      expectedVersion,
      commandId,
      commands,
      atomicHistory = false,
      assistantProposalId = "",
      assistantProposalRevision,
    }: NamedInput<typeof orchestrationsRequests, "applyBatch">): Promise<GraphBatchResult> {
      requireOrchestrationId(orchestrationId);
      requireUuid(commandId, COMMAND_INVALID);
      // An empty batch is refused, as is one above the limit; exactly MAX_BATCH_COMMANDS is still
      // accepted.
      const isBatch = commands.length >= 1 && commands.length <= MAX_BATCH_COMMANDS;
      if (!isCount(expectedVersion) || !isBatch) throw new Error(COMMAND_INVALID);
      const { api } = await accessContext(workspaceId);
      // Without a proposal id this is false, and spreading false adds nothing to the batch. A
      // revision given without an id is therefore left out.
      const proposal = assistantProposalId !== "" && { assistantProposalId, assistantProposalRevision };
      const batch = {
        expectedVersion,
        commandId,
        commands: commands.map(graphCommand),
        atomicHistory,
        ...proposal,
      };
      return withEncodedErrors(() => api.applyOrchestrationGraphMutationBatch(orchestrationId, batch));
    },

    async validate(workspaceId: string, orchestrationId: string) {
      requireOrchestrationId(orchestrationId);
      const scope = await context(workspaceId);
      // The definition itself is not used. Awaiting it first means that a failure of current stops
      // the method before validation is requested.
      await current(scope, orchestrationId);
      const verdict = await withEncodedErrors(() => scope.api.validateOrchestrationGraphV1(orchestrationId));
      return parseOrchestrationValidation(verdict);
    },

    async publish(workspaceId: string, orchestrationId: string): Promise<PublishResult> {
      requireOrchestrationId(orchestrationId);
      const scope = await accessContext(workspaceId);
      const { version } = await current(scope, orchestrationId);
      const verdict = parseOrchestrationValidation(
        await scope.api.validateOrchestrationGraphV1(orchestrationId),
      );
      // A verdict counts only for the version it was made for. If version 7 was read above and the
      // verdict speaks of version 8, the definition changed in between and publishing stops, even
      // if that verdict is valid.
      if (!verdict.valid || verdict.definitionVersion !== version)
        throw new Error("DESKTOP_ORCHESTRATION_VALIDATION_FAILED");
      // readPublication runs inside the callback, so a malformed publication answer passes through
      // the same wrapper as a failed call.
      return withEncodedErrors(async () =>
        readPublication(await scope.api.publishOrchestrationV1(orchestrationId, strongVersion(version))),
      );
    },
  };
}
