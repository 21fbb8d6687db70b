/*
 * Creates work items from the quick create dialog and starts the agents that were held back.
 * Requests that start work carry an origin assertion over a digest of their content, so what is
 * signed and what is sent must stay equal. Creation may leave the assignment open;
 * finalizeAssignment then starts it later, using the version and creation key from the execution
 * preparation. Candidate loading comes from its own module and shares the scope check made here.
 */
import type { NamedInput } from "../../shared/ipc/contract.ts";
import type { quickCreateRequests } from "../../shared/quickCreate/requests.ts";
import { failureField, failureText } from "@corvane/client-sdk/errors/failures.ts";
import {
  requiresExecutionOrigin,
  workItemCreateIntent,
  workItemFinalizeIntent,
} from "@corvane/client-sdk/quickCreate/intents.ts";
import {
  CREATION_KEY_PATTERN,
  parseWorkExecutionPreparation,
} from "@corvane/client-sdk/quickCreate/preparation.ts";
import type { QuickCreateInput, QuickCreateResult } from "@corvane/client-sdk/quickCreate/records.ts";
import {
  createQuickWorkItemRequest,
  readQuickCreateDuplicate,
} from "@corvane/client-sdk/quickCreate/request.ts";
import type { OriginAssertion } from "@corvane/client-sdk/runtimeIdentity/records.ts";
import {
  CODE_PATTERN,
  isCount,
  isFilledText,
  isOneOf,
  isString,
  isUuid,
  present,
} from "@corvane/client-sdk/validation/values.ts";
import { fallbackQuickWorkItemTitle } from "@corvane/client-sdk/workItems/fallbackTitle.ts";
import { workItemUpdateIntent } from "@corvane/client-sdk/workItems/intents.ts";
import type { WorkItemDetail } from "@corvane/client-sdk/workItems/records.ts";
import { normalizeWorkItemDetail } from "@corvane/client-sdk/workItems/responses.ts";
import { WORK_ACTOR_TYPES } from "@corvane/client-sdk/workItems/vocabulary.ts";
import type { DesktopDevelopmentInputService } from "../developmentInput/service.ts";
import { workspaceScope } from "../identity/workspaceScope.ts";
import { desktopRequestIntentDigest as digest } from "../runtimeIdentity/digests.ts";
import {
  withProjectAssigneeDefault,
  type WorkItemCollaborators,
  type WorkItemContext,
} from "../workItems/context.ts";
import { quickCreateCandidates } from "./candidates.ts";

const ID_INVALID = "DESKTOP_QUICK_CREATE_WORKSPACE_ID_INVALID";
/**
 * The refusals that make finalizeAssignment send again with an assertion.
 */
const ORIGIN_REQUIRED = ["WORK_EXECUTION_ORIGIN_REQUIRED", "EXECUTION_ORIGIN_ASSERTION_REQUIRED"];

/** A title that is made of a request says nothing more than that. */
const NOT_TYPED = { title: "" };

/**
 * Makes a new error for each throw, so the stack shows the check that failed.
 */
const intentConflict = () => new Error("WORK_EXECUTION_INTENT_CONFLICT");

export function createDesktopQuickCreateService(
  collaborators: WorkItemCollaborators,
  development: () => Promise<DesktopDevelopmentInputService>,
) {
  const { identity, executionOrigin, workspaceClient } = collaborators;
  const scopeOf = workspaceScope(identity, {
    invalid: ID_INVALID,
    denied: "DESKTOP_QUICK_CREATE_WORKSPACE_SCOPE_DENIED",
  });

  // Extra ids are tested once the scope is resolved. Without any, every() is true and the scope
  // alone decides.
  async function authorize(workspaceId: string, ...ids: readonly string[]): Promise<WorkItemContext> {
    const scope = await scopeOf(workspaceId);
    if (!ids.every(isUuid)) throw new Error(ID_INVALID);
    return { ...scope, client: workspaceClient(workspaceId) };
  }

  /** At the created version, so that it never overwrites what the user has done since. */
  async function refineTitle(
    { client, tenantId, workspaceId, bearer }: WorkItemContext,
    item: WorkItemDetail,
    content: string,
  ) {
    // create does not wait for this, so nobody could handle a rejection. Any failure is logged
    // with ids only, and the item keeps its fallback title.
    try {
      const generated = await collaborators.client.generateWorkItemTitleV1(
        tenantId,
        workspaceId,
        { content },
        bearer,
      );
      const title = generated.title.trim();
      // An equal title would change the version for nothing.
      if (title === item.title) return;
      // The signed intent and the update must name the same item, version and title.
      await executionOrigin.withOriginAssertion(
        workspaceId,
        workItemUpdateIntent(digest, workspaceId, item.id, item.version, { title }),
        (originAssertion) =>
          client.updateWorkItem(
            item.id,
            item.version,
            { title, userTexts: NOT_TYPED, originAssertion },
            bearer,
          ),
      );
    } catch {
      console.warn("[desktop] DESKTOP_QUICK_CREATE_TITLE_REFINEMENT_FAILED", {
        workItemId: item.id,
        workspaceId,
      });
    }
  }

  async function create(workspaceId: string, input: QuickCreateInput): Promise<QuickCreateResult> {
    const call = await authorize(workspaceId);
    // Only agent mode has a prompt from which a title can be made.
    const needsTitle = input.mode === "agent" && !isFilledText(input.title);
    const built = createQuickWorkItemRequest({
      ...input,
      ...(needsTitle && {
        title: fallbackQuickWorkItemTitle(input.prompt),
        userTexts: { ...input.userTexts, ...NOT_TYPED },
      }),
    });
    // For a deferred or collaborative item the missing assignee is intended, so the project's
    // default must not fill it.
    const request =
      input.deferAssignee || built.deferredExecution || input.taskCollaboration
        ? built
        : await withProjectAssigneeDefault(built, call);
    // The key comes from the caller, so a retry with the same input can be recognised.
    const send = (originAssertion?: OriginAssertion) =>
      call.client.createWorkItem({ ...request, originAssertion }, input.idempotencyKey, call.bearer);
    let response: unknown;
    try {
      // The digest is taken from the same request object that send spreads into the body. Changing
      // a field between the two would make the control plane refuse the intent.
      response = await (requiresExecutionOrigin(request)
        ? executionOrigin.withOriginAssertion(
            workspaceId,
            workItemCreateIntent(digest, workspaceId, request),
            send,
          )
        : send());
    } catch (cause) {
      // A duplicate is an answer for the user, so it is returned and not thrown.
      const duplicate = readQuickCreateDuplicate(cause);
      if (duplicate) return { kind: "duplicate", ...duplicate };
      const code = failureField(cause, "code");
      // A well-formed code becomes the message, with the original as its cause. Anything else is
      // thrown unchanged.
      throw isString(code) && CODE_PATTERN.test(code) ? new Error(code, { cause }) : cause;
    }
    const item = normalizeWorkItemDetail(response, call.tenantId);
    const { id, identifier, version, createdBy } = item;
    // Retitling would change the version that a later finalizeAssignment expects, so items whose
    // execution is still being arranged keep the fallback.
    const isSettled =
      !input.deferAssignee && !input.conversationExecution && !request.taskCollaboration?.immediateExecution;
    // A retry may return an item that has been edited since. Any version but 0 shows that, and the
    // title is then left alone.
    if (needsTitle && isSettled && version === 0) void refineTitle(call, item, input.prompt);
    return { kind: "created", id, identifier, version, createdBy };
  }

  async function finalizeAssignment({
    workspaceId,
    workItemId,
    expectedVersion,
    assignee: { type, id },
    orchestrationEntryInput,
    conversationExecution,
    executionLocationOverride,
    creationKey,
    development,
    attachmentGenerationDigest,
  }: NamedInput<typeof quickCreateRequests, "finalizeAssignment">): Promise<void> {
    const { client, tenantId, bearer } = await authorize(workspaceId, workItemId, id);
    // Entry input belongs to an orchestration and must name the very one that is assigned.
    const entryFits =
      !orchestrationEntryInput ||
      (type === "ORCHESTRATION" && orchestrationEntryInput.orchestrationId === id);
    if (!isCount(expectedVersion) || !isOneOf(type, WORK_ACTOR_TYPES) || !entryFits) {
      throw new Error("DESKTOP_QUICK_CREATE_ASSIGNMENT_INVALID");
    }
    // A malformed key or digest gets the same conflict as one that does not match, so callers have
    // a single case to handle.
    if (!CREATION_KEY_PATTERN.test(creationKey)) throw intentConflict();
    // The digest is optional. If given, it must be 64 lowercase hex digits.
    if (attachmentGenerationDigest !== undefined && !/^[0-9a-f]{64}$/.test(attachmentGenerationDigest))
      throw intentConflict();
    // Built once and used by both sends and by the intent. The flag becomes a real boolean, so
    // undefined is signed and sent as false.
    const request = present({
      attachmentGenerationDigest,
      creationKey,
      expectedVersion,
      assignee: { type, id },
      conversationExecution: conversationExecution === true,
      development,
      executionLocationOverride,
      orchestrationEntryInput,
    });
    async function send(originAssertion?: OriginAssertion): Promise<void> {
      const result = await client.finalizeWorkItemExecutionV1(
        workItemId,
        { ...request, originAssertion },
        bearer,
      );
      // An answer for another item, or one without the fact id or digest, does not prove that the
      // execution was started as asked.
      if (
        result.workItemId !== workItemId ||
        !result.executionEntryFactId ||
        !result.attachmentGenerationDigest
      )
        throw intentConflict();
    }
    // The first send carries no assertion, as not every assignment needs one. Signing follows only
    // if the control plane asks for it.
    try {
      await send();
    } catch (failure) {
      // A cloud sandbox run is never signed here, so its refusal goes straight to the caller, like
      // any failure outside the two codes.
      if (executionLocationOverride === "CLOUD_SANDBOX" || !ORIGIN_REQUIRED.includes(failureText(failure)))
        throw failure;
      // send now receives the assertion as its argument. This intent is bound to the tenant, while
      // the one for creation is bound to the workspace.
      await executionOrigin.withOriginAssertion(
        workspaceId,
        workItemFinalizeIntent(digest, tenantId, workItemId, request),
        send,
      );
    }
  }

  return {
    ...quickCreateCandidates(collaborators, scopeOf),
    create,
    finalizeAssignment,

    async loadExecutionPreparation(workspaceId: string, workItemId: string) {
      const { client, bearer } = await authorize(workspaceId, workItemId);
      const preparation = parseWorkExecutionPreparation(
        await client.getWorkItemExecutionPreparationV1(workItemId, bearer),
      );
      // The preparation decides what is started next, so one that names another item is refused.
      if (preparation.workItemId !== workItemId) throw intentConflict();
      return preparation;
    },

    async prepareDevelopmentInput(workspaceId: string) {
      await authorize(workspaceId);
      // The development service is requested only after the workspace has been authorized.
      return (await development()).prepare(workspaceId);
    },

    async uploadDevelopmentInput(...values: Parameters<DesktopDevelopmentInputService["upload"]>) {
      // The first value is the workspace, and the second must be a UUID. Both are checked before
      // the upload service is requested.
      await authorize(values[0], values[1]);
      return (await development()).upload(...values);
    },
  };
}

export type DesktopQuickCreateService = ReturnType<typeof createDesktopQuickCreateService>;
