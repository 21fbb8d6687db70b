/*
 * Gathers what is shown around one work item, such as its labels, relatives, dependencies, files
 * and executions. `loadResources` resolves one context and then starts the reads together, each
 * wrapped so that a failure is logged and replaced by an empty value. A caller therefore can't
 * tell from the result whether a resource is empty or couldn't be read. `readLabels` and
 * `loadDependencies` are exported without that wrapper, and their failures reach the caller.
 */
import { failureField } from "@corvane/client-sdk/errors/failures.ts";
import { responseList } from "@corvane/client-sdk/validation/checks.ts";
import { isString, present } from "@corvane/client-sdk/validation/values.ts";
import {
  loadWorkItemExecutionsIfAvailable,
  parseWorkItemHumanRequestDetails,
} from "@corvane/client-sdk/workItems/executions.ts";
import type { WorkItemDependencies } from "@corvane/client-sdk/workItems/records.ts";
import {
  loadReadableWorkItemAncestors,
  loadReadableWorkItemDescendants,
  loadWorkItemRelationCandidates,
  type WorkItemResources,
} from "@corvane/client-sdk/workItems/relations.ts";
import {
  normalizeLabel,
  normalizeWorkItemDetail,
  parseWorkItemListedFile,
  readResponse,
  RESPONSE_INVALID,
  responseText,
  responseUuid,
  stringEntries,
} from "@corvane/client-sdk/workItems/responses.ts";
import * as z from "zod/mini";
import type { WorkItemContext, WorkItemsCore } from "./context.ts";

const CHILD_PAGE_SIZE = 100;
/**
 * With pages of 100, at most 1000 direct children are asked for under one parent; pages after that
 * aren't read.
 */
const MAX_CHILD_PAGES = 10;

const parentSchema = z.lazy(() =>
  z.object({
    id: responseUuid,
    identifier: responseText(100),
    title: responseText(500),
    status: responseText(50),
    allowedActions: stringEntries,
  }),
);

export const readLabels = (labels: unknown, { tenantId }: WorkItemContext) =>
  responseList(labels, RESPONSE_INVALID).map((label) => normalizeLabel(label, tenantId));

const readDetails = (items: unknown, { tenantId }: WorkItemContext) =>
  responseList(items, RESPONSE_INVALID).map((item) => normalizeWorkItemDetail(item, tenantId));

export async function loadDependencies(
  call: WorkItemContext,
  workItemId: string,
): Promise<WorkItemDependencies> {
  // Both lists come from one response, and a record that is refused in either fails the two
  // together.
  const { blockers, blocked } = await call.client.listWorkItemDependencies(workItemId, call.bearer);
  return { blockers: readDetails(blockers, call), blocked: readDetails(blocked, call) };
}

/** Resources only enrich the item, so one that fails never hides the others. */
async function optionalWorkItemResource<Value>(
  resource: string,
  fallback: NoInfer<Value>,
  read: () => Promise<Value>,
): Promise<Value> {
  try {
    // The `await` matters: if the promise were returned as it is, its rejection would pass by the
    // `catch`.
    return await read();
  } catch (failure) {
    // The failure can be anything, so its code and status are logged only if they have the
    // expected type.
    const [code, status] = [failureField(failure, "code"), failureField(failure, "status")];
    console.warn(
      "[desktop] DESKTOP_WORK_ITEM_RESOURCE_LOAD_FAILED",
      present({
        resource,
        code: isString(code) ? code : undefined,
        status: typeof status === "number" ? status : undefined,
      }),
    );
    return fallback;
  }
}

/** `parentId` only says that there are ancestors to read. */
export async function loadResources(
  { client: session, context }: WorkItemsCore,
  workspaceId: string,
  workItemId: string,
  parentId?: string,
  includeRelationCandidates = false,
): Promise<WorkItemResources> {
  // Not wrapped like the reads below, so a context that is refused fails the whole load.
  const call = await context(workspaceId, workItemId, parentId);
  const { client, tenantId, bearer } = call;
  // Reads one parent's children and calls itself for the pages that follow. With 101 children the
  // first call gets 100 and a cursor, and the second, with 9 pages left, gets the last one. The
  // count starts again for each parent.
  async function loadChildren(id: string, cursor = "", pagesLeft = MAX_CHILD_PAGES) {
    const { items, nextCursor } = await client.listChildWorkItems(id, cursor, CHILD_PAGE_SIZE, bearer);
    // `readDetails` keeps the order and number of rows, so the index still finds the raw row. A
    // missing `childCount` isn't 0 and leaves `isLeaf` false.
    const children = readDetails(items, call).map((item, index) => ({
      item,
      isLeaf: items[index]?.childCount === 0,
    }));
    // A new subtask is on the last page.
    if (nextCursor && pagesLeft > 1) children.push(...(await loadChildren(id, nextCursor, pagesLeft - 1)));
    return children;
  }
  const loadParent = async (id: string) =>
    readResponse(parentSchema, await client.getParentWorkItem(id, bearer));

  // The names are matched to the reads by position, so both lists have to change together.
  // Ancestors and relation candidates are skipped with a plain value when they aren't wanted,
  // without a request or a warning.
  const [
    labels,
    availableLabels,
    below,
    above,
    dependencies,
    relationCandidates,
    files,
    executions,
    humanRequests,
  ] = await Promise.all([
    optionalWorkItemResource("labels", [], async () =>
      readLabels(await client.listWorkItemLabelsV1(workItemId, bearer), call),
    ),
    optionalWorkItemResource("available-labels", [], async () =>
      readLabels(await client.listLabelsV1(bearer), call),
    ),
    optionalWorkItemResource("descendants", { children: [], descendants: [] }, () =>
      loadReadableWorkItemDescendants(workItemId, loadChildren),
    ),
    parentId === undefined
      ? { ancestors: [] }
      : optionalWorkItemResource("ancestors", { ancestors: [] }, () =>
          loadReadableWorkItemAncestors(workItemId, loadParent),
        ),
    optionalWorkItemResource("dependencies", { blockers: [], blocked: [] }, () =>
      loadDependencies(call, workItemId),
    ),
    includeRelationCandidates
      ? optionalWorkItemResource("relation-candidates", [], async () =>
          readDetails(await loadWorkItemRelationCandidates(client, workItemId, bearer), call),
        )
      : [],
    optionalWorkItemResource("files", [], async () =>
      (await session.listWorkItemFilesV1(tenantId, workspaceId, workItemId, bearer)).map((file) =>
        parseWorkItemListedFile(file, tenantId, workItemId),
      ),
    ),
    optionalWorkItemResource("executions", [], () =>
      loadWorkItemExecutionsIfAvailable(session, tenantId, workspaceId, workItemId, bearer),
    ),
    optionalWorkItemResource("human-requests", [], async () =>
      (await session.listWorkItemExecutionHumanRequestsV1(tenantId, workItemId, bearer)).map(
        parseWorkItemHumanRequestDetails,
      ),
    ),
  ]);
  // `below` brings `children` and `descendants`, and `above` brings `ancestors`.
  return {
    labels,
    availableLabels,
    ...below,
    ...above,
    dependencies,
    relationCandidates,
    files,
    executions,
    humanRequests,
  };
}
