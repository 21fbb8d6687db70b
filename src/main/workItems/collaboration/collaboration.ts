/*
 * Loads the collaboration data of a work item and carries out the page's commands on it. Both
 * start with the shared context, which checks the ids, and both pass failures through one function
 * that makes them readable for the page. Preview, create and reply are handled apart because their
 * responses are read and returned; other commands go through one switch and report plain success.
 * Responses that reach the page are checked against the schemas first.
 */
import { failureField } from "@corvane/client-sdk/errors/failures.ts";
import { requestText } from "@corvane/client-sdk/validation/checks.ts";
import { isString } from "@corvane/client-sdk/validation/values.ts";
import {
  COLLABORATION_DONE_CURSOR,
  type WorkCollaborationInput,
  type WorkCollaborationResult,
  type WorkCollaborationSnapshot,
} from "@corvane/client-sdk/workItems/collaboration.ts";
import {
  INPUT_INVALID,
  requireUuid,
  requireVersion,
  type WorkItemContext,
  type WorkItemsCore,
} from "../context.ts";
import { commentRequest, createOrReplyCommentWithOrigin } from "./commentRequests.ts";
import {
  agentTriggersSchema,
  commentPageSchema,
  orchestrationRunsSchema,
  previewSchema,
  readCollaboration,
  subscribersSchema,
  timelinePageSchema,
} from "./responses.ts";

/**
 * Stays below the 100 items that the page schemas accept.
 */
const PAGE_SIZE = 50;
const FAILED = "DESKTOP_WORK_COLLABORATION_FAILED";
/**
 * Stands in for a page that needn't be requested, in a shape that the page schemas accept.
 */
const NO_MORE = { items: [], hasMore: false };

/** Only a failure's message reaches the page, so the control plane's code goes into it. */
function rethrowForPage(failure: unknown): never {
  const code = failureField(failure, "code");
  // A code such as VERSION_CONFLICT gives "DESKTOP_WORK_COLLABORATION_FAILED:VERSION_CONFLICT".
  // The pattern keeps free text and odd values out of the message.
  if (isString(code) && /^[A-Z][A-Z0-9_]{2,100}$/.test(code))
    throw new Error(`${FAILED}:${code}`, { cause: failure });
  // Errors without such a code keep their message, among them the input errors thrown here.
  // Anything that isn't an Error is replaced, since it may have no message.
  throw failure instanceof Error ? failure : new Error(FAILED);
}

function commentIdOf({ commentId }: WorkCollaborationInput): string {
  // A missing id gets its own code; a malformed one gets that of requireUuid.
  if (!commentId) throw new Error("DESKTOP_WORK_COLLABORATION_COMMENT_REQUIRED");
  requireUuid(commentId);
  return commentId;
}

function versionOf({ expectedVersion }: WorkCollaborationInput): number {
  // Compares with undefined, so that 0 isn't mistaken for a missing version.
  if (expectedVersion === undefined) throw new Error("DESKTOP_WORK_COLLABORATION_VERSION_REQUIRED");
  requireVersion(expectedVersion);
  return expectedVersion;
}

function reactionOf({ reactionCode }: WorkCollaborationInput): string {
  const code = requestText(reactionCode, 16, INPUT_INVALID);
  // Array.from counts code points, not UTF-16 units: a thumbs-up with a skin tone has length 4 but
  // counts as 2 here.
  if (Array.from(code).length > 8) throw new Error("DESKTOP_WORK_COLLABORATION_REACTION_INVALID");
  return code;
}

/** The commands whose response the page doesn't get. */
function sendCommand(
  { client, bearer }: WorkItemContext,
  workItemId: string,
  command: Exclude<WorkCollaborationInput["command"], "preview" | "create" | "reply">,
  input: WorkCollaborationInput,
): Promise<unknown> {
  switch (command) {
    case "update": {
      // Checks the content before the id and version, so with several mistakes the content's error
      // is the one reported.
      const request = commentRequest(input);
      return client.updateCommentV1(commentIdOf(input), versionOf(input), request, bearer);
    }
    case "delete":
      return client.deleteCommentV1(commentIdOf(input), versionOf(input), bearer);
    case "resolve":
      return client.resolveCommentV1(commentIdOf(input), bearer);
    case "unresolve":
      return client.unresolveCommentV1(commentIdOf(input), bearer);
    case "react":
      return client.addCommentReactionV1(commentIdOf(input), { code: reactionOf(input) }, bearer);
    case "unreact":
      return client.removeCommentReactionV1(commentIdOf(input), reactionOf(input), bearer);
    case "subscribe":
      return client.subscribeWorkItemV1(workItemId, bearer);
    case "unsubscribe":
      return client.unsubscribeWorkItemV1(workItemId, bearer);
    case "retryDecision":
      requireUuid(input.decisionEventId);
      return client.retryTaskCollaborationDecisionV1(workItemId, input.decisionEventId, bearer);
    // The type rules this out, but the value is checked at run time too, so an unknown command
    // fails instead of passing for success.
    default:
      throw new Error("DESKTOP_WORK_COLLABORATION_COMMAND_INVALID");
  }
}

export function workItemCollaboration(core: WorkItemsCore) {
  // Each list has its own cursor. An absent one asks for the first page; the done cursor skips the
  // request, so one list can go on loading after the other has ended.
  async function load(
    workspaceId: string,
    workItemId: string,
    commentCursor = "",
    timelineCursor = "",
  ): Promise<WorkCollaborationSnapshot> {
    const { client, bearer, actorId } = await core.context(workspaceId, workItemId);
    // The requests run together, and one failure fails the whole snapshot, so the page doesn't
    // take a failed list for an empty one.
    const [comments, timeline, subscribers, runs] = await Promise.all([
      commentCursor === COLLABORATION_DONE_CURSOR
        ? NO_MORE
        : client.listWorkItemCommentsV1(workItemId, commentCursor, PAGE_SIZE, bearer),
      timelineCursor === COLLABORATION_DONE_CURSOR
        ? NO_MORE
        : client.listWorkItemTimelineV1(workItemId, timelineCursor, PAGE_SIZE, bearer),
      client.listWorkItemSubscribersV1(workItemId, bearer),
      client.listWorkItemOrchestrationRunsV1(workItemId, bearer),
    ]);
    return {
      comments: readCollaboration(commentPageSchema, comments),
      timeline: readCollaboration(timelinePageSchema, timeline),
      subscribers: readCollaboration(subscribersSchema, subscribers),
      orchestrationRuns: readCollaboration(orchestrationRunsSchema, runs),
      currentActorId: actorId,
    };
  }

  async function run(
    workspaceId: string,
    workItemId: string,
    input: WorkCollaborationInput,
  ): Promise<WorkCollaborationResult> {
    // One context serves the whole command, so its parts use the same client and token.
    const call = await core.context(workspaceId, workItemId);
    const { command } = input;
    if (command === "preview") {
      const preview = await call.client.previewWorkItemCommentV1(
        workItemId,
        commentRequest(input),
        call.bearer,
      );
      return { kind: "success", preview: readCollaboration(previewSchema, preview) };
    }
    if (command === "create" || command === "reply") {
      // Checked before anything is sent; for a reply, the parent's id is checked after it.
      const request = commentRequest(input);
      const created = await createOrReplyCommentWithOrigin(
        core,
        call,
        workItemId,
        command === "reply" ? commentIdOf(input) : undefined,
        request,
      );
      const agentTriggers = readCollaboration(agentTriggersSchema, created.agentTriggers);
      // Spreading false adds nothing, so the field is absent when no trigger is left.
      return { kind: "success", ...(agentTriggers.length > 0 && { agentTriggers }) };
    }
    // Awaited for its failure alone; the response is dropped.
    await sendCommand(call, workItemId, command, input);
    return { kind: "success" };
  }

  return {
    // The inner functions are async, so even an error thrown before their first request arrives as
    // a rejection and is caught here.
    loadCollaboration: (...values: Parameters<typeof load>) => load(...values).catch(rethrowForPage),
    collaborate: (...values: Parameters<typeof run>) => run(...values).catch(rethrowForPage),
  };
}
