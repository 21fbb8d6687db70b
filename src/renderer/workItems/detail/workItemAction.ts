/*
 * Turns a submitted form into one command on a work item and a result that the page can show.
 * workItemAction reads the command name and the expected version, finds the command in COMMANDS
 * and turns anything thrown into an error result, so commands refuse bad input by throwing. A
 * typical command writes through the controller, puts the answer on the page with showItem or
 * showResources, and then runs refreshes. Those come after the write, and their failures are
 * reported without changing the result.
 */
import { workspaceHref } from "@corvane/client-sdk/navigation/routes.ts";
import { isOneOf, isString, present } from "@corvane/client-sdk/validation/values.ts";
import { workItemDeleteErrorKey } from "@corvane/client-sdk/workItems/errorKeys.ts";
import { productMyWorkAfterDeletionHref } from "@corvane/client-sdk/workItems/myWorkHref.ts";
import type { WorkItemDetail, WorkItemUpdateInput } from "@corvane/client-sdk/workItems/records.ts";
import type { TaskCollaborationOptions } from "@corvane/client-sdk/workItems/taskCollaboration.ts";
import {
  HUMAN_DECISIONS,
  MAX_WORK_DESCRIPTION,
  parseWorkExecutionLocation,
} from "@corvane/client-sdk/workItems/vocabulary.ts";
import type { WorkActionResult } from "@corvane/product-ui/workItems/detail/ports.ts";
import { desktopWorkItemMutationErrorMessage } from "../errorMessages.ts";
import { reportFailure, type ActionContext } from "./actionContext.ts";
import {
  anyText,
  fail,
  field,
  fields,
  ifPresent,
  jsonField,
  lines,
  optionalDate,
  optionalField,
  optionalReturnHref,
  version,
} from "./formFields.ts";

const COMMAND_INVALID = "WORK_ITEM_COMMAND_INVALID";
const ID_LENGTH = 36;

/**
 * A command that leaves out kind counts as a success. One that sets it, as linkRelatives does for
 * a child with another parent, refuses without throwing.
 */
type Outcome = Omit<WorkActionResult, "kind"> & Partial<Pick<WorkActionResult, "kind">>;
type Command = (page: ActionContext, form: FormData, expectedVersion: number) => Promise<Outcome>;

/** A refresh that fails must not turn the write before it into a failure. */
async function refresh(
  page: ActionContext,
  callback: (() => unknown) | undefined,
  diagnostic: string,
): Promise<void> {
  // The await sits inside the try, so a callback that throws and one that returns a rejected
  // promise are both caught. A missing callback does nothing.
  try {
    await callback?.();
  } catch (failure) {
    reportFailure(diagnostic, failure, page);
  }
}

const changed = (page: ActionContext) =>
  refresh(page, page.onWorkItemsChanged, "DESKTOP_WORK_ITEM_LIST_REFRESH_FAILED");

/**
 * The fields that a submitted userText is attached to, as far as the form also has them.
 */
const TEXTS = ["title", "description", "acceptanceCriteria"];

/**
 * Only the fields that the form has. A run moves the status without raising the version, so a form that
 * sent every field could move it back unnoticed.
 */
function readPatch(form: FormData, item: WorkItemDetail): WorkItemUpdateInput {
  const [startDate, dueDate] = [optionalDate(form, "startDate"), optionalDate(form, "dueDate")];
  const member = (id: string) => ({ type: "MEMBER", id }) as const;
  const assignee = ifPresent(form, "assigneeId", (_, name) => member(optionalField(form, name, ID_LENGTH)));
  // The ids come as repeated values of one field. They are trimmed, made unique and stripped of
  // blanks, so " a", "a" and "" give one member. A field with blanks only gives an empty list, not
  // undefined.
  const assignees = ifPresent(form, "assigneeIds", (_, name) =>
    [
      ...new Set(
        form
          .getAll(name)
          .filter(isString)
          .map((id) => id.trim()),
      ),
    ]
      .filter(Boolean)
      .map(member),
  );
  const clearAssignee = form.get("clearAssignee") === "true";
  // An empty assignees list is still truthy, so it too conflicts with clearAssignee.
  if (clearAssignee && (assignee ?? assignees)) fail("WORK_ITEM_ASSIGNEE_PATCH_INVALID");
  // This compares strings, so it relies on optionalDate giving a form that sorts by time. It
  // applies when the form carries both dates; equal dates pass.
  if (startDate && dueDate && startDate > dueDate) fail("WORK_ITEM_DATE_RANGE_INVALID");
  // True only when the form has the field, the field is empty and the item holds a date to remove.
  // An empty dueDate on an item with a due date gives true; on an item without one, or with the
  // field absent, it gives undefined.
  const clears = (name: "startDate" | "dueDate", date: string | undefined) =>
    (form.has(name) && !date && Boolean(item[name])) || undefined;
  const userText = ifPresent(form, "userText", anyText);
  // Repeats the one text for each field sent: title and description with the userText "x" give {
  // title: "x", description: "x" }. The test is against undefined, so an empty text still counts.
  const userTexts =
    userText !== undefined &&
    Object.fromEntries(TEXTS.filter((name) => form.has(name)).map((name) => [name, userText]));
  return present({
    userTexts: userTexts || undefined,
    acceptanceCriteria: ifPresent(form, "acceptanceCriteria", lines),
    projectId: ifPresent(form, "projectId", field),
    title: ifPresent(form, "title", field),
    description: ifPresent(form, "description", (_, name) => optionalField(form, name, MAX_WORK_DESCRIPTION)),
    status: ifPresent(form, "status", field),
    priority: ifPresent(form, "priority", field),
    executionLocationPreference: ifPresent(form, "executionLocationPreference", (_, name) =>
      parseWorkExecutionLocation(form.get(name)),
    ),
    assignee,
    assignees,
    clearAssignee: clearAssignee || undefined,
    clearStartDate: clears("startDate", startDate),
    startDate,
    clearDueDate: clears("dueDate", dueDate),
    dueDate,
  });
}

/**
 * The shared path of reopen, configureTask and update. The patch is built before the controller is
 * called, so a field that fails to parse stops the command with nothing written.
 */
async function update(
  page: ActionContext,
  expectedVersion: number,
  patch: (item: WorkItemDetail) => WorkItemUpdateInput,
) {
  // The default applies only when the page has no item, and then stops the command before the
  // write.
  const { controller, workspaceId, workItemId, item = fail("DESKTOP_WORK_ITEM_RESPONSE_INVALID") } = page;
  const updated = await controller.update(workspaceId, workItemId, expectedVersion, patch(item));
  page.showItem(updated);
  await changed(page);
  return updated;
}

/**
 * A parent of undefined, whether left out or passed explicitly, means the one already on the page.
 * linkRelatives relies on this when it adds children without choosing a parent.
 */
async function showChildren(
  page: ActionContext,
  children: readonly WorkItemDetail[],
  parent = page.resources.parent,
) {
  page.showResources({ children, parent });
  await changed(page);
  return present({ children, parent });
}

/**
 * The controller answers with the labels, which replace the shown list as a whole. No expected
 * version is sent and none is returned.
 */
const setLabel =
  (attached: boolean): Command =>
  async ({ controller, workspaceId, workItemId, showResources, t }, form) => {
    const labels = await controller.setLabel(workspaceId, workItemId, field(form, "labelId"), attached);
    showResources({ labels });
    return { message: t(`work.labels.${attached ? "attached" : "detached"}`), labels };
  };

const setDependency =
  (linked: boolean): Command =>
  async ({ controller, workspaceId, workItemId, showResources, t }, form, expectedVersion) => {
    const dependencies = await controller.setDependency(
      workspaceId,
      workItemId,
      field(form, "blockerId"),
      expectedVersion,
      linked,
    );
    showResources({ dependencies });
    // The controller returns only the dependencies, so the new version is worked out here: a write
    // made against version 7 reports 8. This holds as long as such a write raises the version by
    // exactly one.
    return {
      message: t(`work.dependencies.${linked ? "linked" : "unlinked"}`),
      version: expectedVersion + 1,
      dependencies,
    };
  };

const setParent =
  (sets: boolean): Command =>
  async (page, form, expectedVersion) => {
    const { controller, workspaceId, workItemId, resources, t } = page;
    const updated = await controller.setParent(
      workspaceId,
      workItemId,
      expectedVersion,
      sets ? field(form, "parentId") : undefined,
    );
    // The parent is looked up from the updated item, not from the form, so the page shows what was
    // stored.
    const parent = updated.parentId ? await controller.get(workspaceId, updated.parentId) : undefined;
    page.showItem(updated);
    // The key is passed even when parent is undefined, so that a merge overwrites the parent held
    // before.
    page.showResources({ parent });
    await changed(page);
    return {
      message: t(`work.parent.${sets ? "updated" : "cleared"}`),
      version: updated.version,
      children: resources.children,
      parent: parent ?? null,
    };
  };

/**
 * Reads and checks the chosen children first, then sends all changes in a single setParents call.
 * With withParent the item itself also gets a parent in that call.
 */
const linkRelatives =
  (withParent: boolean): Command =>
  async (page, form, expectedVersion) => {
    const { controller, workspaceId, workItemId, resources, t } = page;
    const childIds = fields(form, "childId");
    const parentId = withParent ? field(form, "parentId") : undefined;
    // The children are read for their current parent and version. One failed read rejects the
    // whole command before anything is written.
    const selected = await Promise.all(childIds.map((id) => controller.get(workspaceId, id)));
    // A child that is already under this item passes. One that belongs to another item refuses the
    // whole selection.
    if (selected.some((child) => child.parentId && child.parentId !== workItemId))
      return { kind: "error", message: t("work.relationships.childAlreadyHasParent") };

    // Only the item's own patch names a parentId; the children are tied to workItemId, the last
    // argument of setParents. With parent P, child A already here and B free at version 4, the
    // patches are the item with P and B with 4.
    const patches = [
      ...(parentId ? [{ id: workItemId, expectedVersion, parentId }] : []),
      ...selected
        .filter((child) => !child.parentId)
        .map(({ id, version: childVersion }) => ({ id, expectedVersion: childVersion })),
    ];
    // When every chosen child is already here and no parent was asked for, there is nothing to
    // write and no request is made.
    const updated = patches.length > 0 ? await controller.setParents(workspaceId, patches, workItemId) : [];
    const find = (id: string) => updated.find((each) => each.id === id);
    // Found only if the item was itself patched, which is why the result carries a version only in
    // that case.
    const item = find(workItemId);
    const parent = parentId ? await controller.get(workspaceId, parentId) : undefined;
    if (item) page.showItem(item);
    // Chosen children lose their old row and are added at the end, so none appears twice: A and C
    // shown with A and B chosen gives C, A, B. A child that needed no patch uses the record just
    // read.
    const children = [
      ...resources.children.filter(({ id }) => !childIds.includes(id)),
      ...selected.map((child) => find(child.id) ?? child),
    ];
    return {
      message: t(withParent ? "work.notice.saved" : "work.children.attached"),
      ...(item && { version: item.version }),
      ...(await showChildren(page, children, parent)),
    };
  };

/**
 * The keys are the exact values of the form's command field. A Map, unlike a plain object, finds
 * nothing for inherited names such as "constructor".
 */
const COMMANDS = new Map(
  Object.entries<Command>({
    attachLabel: setLabel(true),
    detachLabel: setLabel(false),
    linkDependency: setDependency(true),
    unlinkDependency: setDependency(false),
    setParent: setParent(true),
    clearParent: setParent(false),
    addExistingChild: linkRelatives(false),
    linkRelationships: linkRelatives(true),

    async createChild(page, form) {
      const { controller, workspaceId, workItemId, resources, t } = page;
      const [title, projectId] = [field(form, "childTitle"), optionalField(form, "projectId", ID_LENGTH)];
      const userText = ifPresent(form, "userText", anyText);
      const child = await controller.createChild(
        workspaceId,
        workItemId,
        title,
        projectId || undefined,
        userText,
      );
      return {
        message: t("work.children.created"),
        ...(await showChildren(page, [...resources.children, child])),
      };
    },

    async removeChild(page, form) {
      const { controller, workspaceId, workItemId, resources, t } = page;
      const childId = field(form, "childId");
      const child = await controller.get(workspaceId, childId);
      // The child may have moved since the page was loaded. Its parent is cleared only if it is
      // still this item; otherwise only the row goes from the list.
      if (child.parentId === workItemId) await controller.setParent(workspaceId, childId, child.version);
      const children = resources.children.filter(({ id }) => id !== childId);
      return { message: t("work.children.removed"), ...(await showChildren(page, children)) };
    },

    async decideHumanTask(page, form, expectedVersion) {
      const { controller, workspaceId, workItemId, t } = page;
      const decision = field(form, "decision");
      // The return ends this branch for the type checker, so that decision has the narrowed type
      // in the call below.
      if (!isOneOf(decision, HUMAN_DECISIONS)) return fail(COMMAND_INVALID);
      const updated = await controller.decideHumanDecision(
        workspaceId,
        workItemId,
        expectedVersion,
        decision,
        optionalField(form, "comment", 4000),
      );
      page.showItem(updated);
      await changed(page);
      // Each refresh has its own guard, so a failed list refresh does not keep this one from
      // running.
      await refresh(
        page,
        page.onExecutionAttentionChange,
        "DESKTOP_WORK_HUMAN_DECISION_ATTENTION_REFRESH_FAILED",
      );
      return { message: t("work.notice.humanDecisionSaved"), version: updated.version };
    },

    async reopen(page, _form, expectedVersion) {
      const updated = await update(page, expectedVersion, () => ({ status: "TODO" }));
      return { message: page.t("work.notice.reopened"), version: updated.version };
    },

    async configureTask(page, form, expectedVersion) {
      const updated = await update(page, expectedVersion, () => ({
        taskCollaboration: jsonField(form, "taskCollaboration") as TaskCollaborationOptions,
      }));
      return {
        message: page.t("work.notice.saved"),
        version: updated.version,
        taskCollaboration: updated.taskCollaboration,
      };
    },

    async update(page, form, expectedVersion) {
      const updated = await update(page, expectedVersion, (item) => readPatch(form, item));
      return { message: page.t("work.notice.saved"), version: updated.version };
    },

    async duplicate({ controller, workspaceId, workspaceSlug, workItemId, t }, form) {
      // An empty suffix counts as none and gives way to the translated default.
      const suffix = optionalField(form, "titleSuffix", 80) || t("work.detail.copySuffix");
      const { id, identifier } = await controller.duplicate(workspaceId, workItemId, suffix);
      return {
        message: t("work.detail.copyCreated", { id: identifier }),
        destination: workspaceHref(
          workspaceSlug,
          `/issues/${id}?duplicated=${encodeURIComponent(identifier)}`,
        ),
      };
    },

    async delete(page, form, expectedVersion) {
      const { controller, workspaceId, workspaceSlug, workItemId, t } = page;
      if (form.get("deleteConfirmed") !== "yes") fail("WORK_ITEM_DELETE_CONFIRMATION_REQUIRED");
      // Worked out before the delete, so a return address that is refused stops the command while
      // the item still exists. An address in the form goes before the page's own.
      const returnHref = optionalReturnHref(form, workspaceSlug) ?? page.returnHref;
      await controller.delete(workspaceId, workItemId, expectedVersion);
      await refresh(page, page.onExecutionAttentionChange, "DESKTOP_WORK_ITEM_AFTER_DELETE_REFRESH_FAILED");
      return {
        message: t("work.notice.deleted"),
        destination: productMyWorkAfterDeletionHref(workspaceSlug, workItemId, returnHref),
      };
    },
  }),
);

/** Every change of the item itself. */
export async function workItemAction(page: ActionContext, form: FormData): Promise<WorkActionResult> {
  // Reading the command name and the version is inside the try as well, so a malformed form gives
  // an error result, not a rejected promise.
  try {
    const [name, expectedVersion] = [field(form, "command"), version(form)];
    const command = COMMANDS.get(name) ?? fail(COMMAND_INVALID);
    // The outcome is spread last, so a kind of "error" set by a command replaces the default.
    return { kind: "success", ...(await command(page, form, expectedVersion)) };
  } catch (failure) {
    // Read from the form again because name does not exist in this scope and reading it may be
    // what failed.
    const isDelete = form.get("command") === "delete";
    return {
      kind: "error",
      message: isDelete
        ? page.t(workItemDeleteErrorKey(failure))
        : desktopWorkItemMutationErrorMessage(failure, page.t),
    };
  }
}
