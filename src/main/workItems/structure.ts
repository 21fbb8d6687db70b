/*
 * Changes how work items relate to labels, parents, blockers and copies, and records human
 * decisions on them. Each method first awaits the context for the workspace and the ids it passes
 * along, then uses that call's client and bearer for its requests. Versioned changes check the
 * expected version before sending it. Results go back through a shared reader, except for
 * deletion, which returns nothing.
 */
import {
  requestEnum,
  requestText,
  requestTextAllowEmpty,
  responseList,
} from "@corvane/client-sdk/validation/checks.ts";
import {
  workItemDeleteErrorCode,
  workItemHumanDecisionErrorCode,
} from "@corvane/client-sdk/workItems/errorCodes.ts";
import type { WorkItemParentChange } from "@corvane/client-sdk/workItems/records.ts";
import { RESPONSE_INVALID } from "@corvane/client-sdk/workItems/responses.ts";
import { HUMAN_DECISIONS, MAX_WORK_TITLE } from "@corvane/client-sdk/workItems/vocabulary.ts";
import {
  INPUT_INVALID,
  readDetail,
  requireUuid,
  requireVersion,
  withProjectAssigneeDefault,
  type WorkItemsCore,
} from "./context.ts";
import { loadDependencies, readLabels } from "./resources.ts";
import { readCurrent } from "./update.ts";

const MAX_BULK_CHANGES = 1000;
export const workItemStructure = ({ context }: WorkItemsCore) => ({
  async setLabel(workspaceId: string, workItemId: string, labelId: string, attached: boolean) {
    const call = await context(workspaceId, workItemId, labelId);
    const operation = attached ? "attachWorkItemLabelV1" : "detachWorkItemLabelV1";
    // Both operations take the same arguments and their results are read the same way, so only the
    // method name depends on the flag.
    return readLabels(await call.client[operation](workItemId, labelId, call.bearer), call);
  },

  async createChild(
    workspaceId: string,
    parentId: string,
    title: string,
    projectId?: string,
    userText?: string,
  ) {
    const call = await context(workspaceId, parentId, projectId);
    // Stops before anything is created if the parent cannot be read or the answer carries another
    // id. The item itself is not used.
    await readCurrent(call, parentId);
    const request = await withProjectAssigneeDefault(
      {
        title: requestText(title, MAX_WORK_TITLE, INPUT_INVALID),
        userTexts: { title: userText },
        parentId,
        projectId,
      },
      call,
    );
    return readDetail(await call.client.quickCreateWorkItem(request, call.bearer), call);
  },

  async setDependency(
    workspaceId: string,
    workItemId: string,
    blockerId: string,
    expectedVersion: number,
    linked: boolean,
  ) {
    const call = await context(workspaceId, workItemId, blockerId);
    requireVersion(expectedVersion);
    if (linked)
      await call.client.linkWorkItemDependency(workItemId, expectedVersion, { blockerId }, call.bearer);
    else await call.client.unlinkWorkItemDependency(workItemId, blockerId, expectedVersion, call.bearer);
    // The results of linking and unlinking are ignored; the dependencies are loaded afresh, so the
    // caller sees the state after the change.
    return loadDependencies(call, workItemId);
  },

  async setParent(workspaceId: string, workItemId: string, expectedVersion: number, parentId?: string) {
    const call = await context(workspaceId, workItemId);
    requireVersion(expectedVersion);
    if (parentId !== undefined) requireUuid(parentId);
    // Leaving out the parent means detaching the item, which has to be sent as an explicit flag.
    // An undefined parentId would not tell the server to clear anything.
    const patch = parentId === undefined ? { clearParent: true } : { parentId };
    return readDetail(
      await call.client.updateWorkItem(workItemId, expectedVersion, patch, call.bearer),
      call,
    );
  },

  // A change without its own parent gets the common one, so unlike setParent this method cannot
  // detach an item.
  async setParents(workspaceId: string, changes: readonly WorkItemParentChange[], commonParentId: string) {
    const call = await context(workspaceId, commonParentId);
    // Counting distinct ids catches duplicates: changes for a, b and a give a size of 2 against a
    // length of 3 and are refused. An empty list is refused too, while exactly 1000 changes pass.
    const { size } = new Set(changes.map(({ id }) => id));
    if (size === 0 || size > MAX_BULK_CHANGES || size !== changes.length)
      throw new Error("DESKTOP_WORK_ITEMS_BULK_INVALID");
    const items = changes.map(({ id, expectedVersion, parentId = commonParentId }) => {
      requireUuid(id);
      requireVersion(expectedVersion);
      requireUuid(parentId);
      return { id, expectedVersion, patch: { parentId } };
    });
    const updated = await call.client.bulkUpdateWorkItems({ items }, call.bearer);
    return Promise.all(responseList(updated, RESPONSE_INVALID).map((item) => readDetail(item, call)));
  },

  async decideHumanDecision(
    workspaceId: string,
    workItemId: string,
    expectedVersion: number,
    decision: string,
    comment: string,
  ) {
    const call = await context(workspaceId, workItemId);
    requireVersion(expectedVersion);
    // An empty comment becomes undefined, so it counts as no comment.
    const body = {
      decision: requestEnum(decision, HUMAN_DECISIONS, "DESKTOP_WORK_HUMAN_DECISION_INVALID"),
      comment:
        requestTextAllowEmpty(comment, 4000, "DESKTOP_WORK_HUMAN_DECISION_COMMENT_INVALID") || undefined,
    };
    // Only a failure of this request is mapped to a decision code. Errors from the context, the
    // version check or the body above keep their own codes, unlike in delete.
    const decided = await call.client
      .decideWorkItemHumanDecision(workItemId, expectedVersion, body, call.bearer)
      .catch((cause: unknown) => {
        throw new Error(workItemHumanDecisionErrorCode(cause), { cause });
      });
    return readDetail(decided, call);
  },

  async duplicate(workspaceId: string, workItemId: string, titleSuffix: string) {
    const call = await context(workspaceId, workItemId);
    const body = {
      includeChildren: false,
      titleSuffix: requestText(titleSuffix, 80, INPUT_INVALID),
    } as const;
    return readDetail(await call.client.duplicateWorkItem(workItemId, body, call.bearer), call);
  },

  async delete(workspaceId: string, workItemId: string, expectedVersion: number) {
    // The context and the version check sit inside the try, so their failures are also turned into
    // a delete code, with the original error kept as the cause.
    try {
      const { client, bearer } = await context(workspaceId, workItemId);
      requireVersion(expectedVersion);
      await client.deleteWorkItem(workItemId, expectedVersion, bearer);
    } catch (cause) {
      throw new Error(workItemDeleteErrorCode(cause), { cause });
    }
  },
});
