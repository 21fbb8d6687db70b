/*
 * Runs the preview and commit steps of the organization and member imports and turns each outcome
 * into a form result with a translated message. Both steps of an import share one path: call the
 * bridge, look at the row counts of the answer, reload the lists if something was written, then
 * report. Failures thrown on the way become error results too, so the form has one shape to
 * handle.
 */
import {
  importReadyCount,
  readImportPreviewQuery,
  type MemberImportInput,
  type MemberImportPreview,
  type OrganizationImportInput,
  type OrganizationImportPreview,
} from "@corvane/client-sdk/memberships/imports.ts";
import { errorMessage } from "@corvane/product-ui/data/errorMessage.ts";
import type { FormActionResult } from "@corvane/product-ui/memberships/commands.ts";
import { memberErrors } from "@corvane/product-ui/memberships/errors.ts";
import type { ActionScope } from "./actionScope.ts";

type Step = "preview" | "commit";

/**
 * Gives a preview a complete query even when the input has none. Commits send their input
 * unchanged.
 */
const withQuery = <Input extends { readonly previewQuery?: object | undefined }>(input: Input) => ({
  ...input,
  previewQuery: readImportPreviewQuery(input.previewQuery ?? {}),
});

export async function organizationImportAction(
  { memberships, t, reload }: ActionScope,
  step: Step,
  input: OrganizationImportInput,
): Promise<FormActionResult<OrganizationImportPreview>> {
  try {
    const preview = await (step === "commit"
      ? memberships.commitOrganizationImport(input)
      : memberships.previewOrganizationImport(withQuery(input)));
    const { errorRows, validRows, createRows: created, updateRows: updated, skipRows: skipped } = preview;
    // Checked before the step, so an answer with faulty rows comes back as an error with its rows
    // attached, whichever step produced it.
    if (errorRows > 0)
      return {
        kind: "error",
        message: t("organizations.import.previewHasErrors", { count: errorRows }),
        preview,
      };
    if (step === "preview")
      return {
        kind: "success",
        message: t("organizations.import.previewReady", { count: validRows }),
        preview,
      };
    // Awaited, so the lists have been reloaded by the time the form hears of the success.
    await reload();
    return {
      kind: "success",
      message: t("organizations.import.committed", { created, updated, skipped }),
      preview,
    };
  } catch (failure) {
    return {
      kind: "error",
      message: errorMessage(failure, { ...memberErrors, fallback: "organizations.import.failed" }, t),
    };
  }
}

/**
 * Both the delivery counts and the invitation links start from these rows, so neither takes in an
 * invitation that wasn't committed.
 */
const committedInvitations = ({ rows }: MemberImportPreview) =>
  rows.filter(({ action, status }) => action === "INVITE" && status === "COMMITTED");

/**
 * Builds the message from the inside out: the basic summary, then the created accounts around it,
 * then the failed rows around both. With 3 invited, 2 of them sent and 1 failed, createdRows 2 and
 * errorRows 1, all three layers apply; with only updates, the plain summary is returned.
 */
function memberImportCommitMessage({ t, formatNumber }: ActionScope, preview: MemberImportPreview): string {
  const { inviteRows: invited, updateRows: updated, skipRows: skipped, createdRows = 0, errorRows } = preview;
  const delivered = (status: string) =>
    committedInvitations(preview).filter((row) => row.invitationDeliveryStatus === status).length;
  const counts = { invited, updated, skipped, sent: delivered("SENT"), failed: delivered("FAILED") };
  let summary = t(
    invited === 0 ? "members.import.committed" : "members.import.committedWithDelivery",
    counts,
  );
  if (createdRows > 0)
    summary = t("members.import.committedCreated", { created: formatNumber(createdRows), summary });
  return errorRows > 0
    ? t("members.import.partiallyCommitted", { summary, count: formatNumber(errorRows) })
    : summary;
}

export async function memberImportAction(
  scope: ActionScope,
  step: Step,
  input: MemberImportInput,
): Promise<FormActionResult<MemberImportPreview>> {
  const { memberships, t } = scope;
  try {
    const preview = await (step === "commit"
      ? memberships.commitMemberImport(input)
      : memberships.previewMemberImport(withQuery(input)));
    // Decided by the rows and not by the step. A commit with 4 written rows and 1 faulty one
    // counts as changed and goes on to the partial message, while one with faulty rows and nothing
    // written is an error. Committed rows that were skipped don't count as a change.
    const hasChanged = preview.rows.some(({ status, action }) => status === "COMMITTED" && action !== "SKIP");
    if (hasChanged) await scope.reload();
    else if (preview.errorRows > 0)
      return {
        kind: "error",
        message: t("members.import.previewHasErrors", { count: preview.errorRows }),
        preview,
      };
    if (step === "preview") {
      // A preview with nothing to import is still a success, only with a different message.
      const count = importReadyCount(preview);
      return {
        kind: "success",
        message: t(count === 0 ? "members.import.noImportableRows" : "members.import.previewReady", {
          count,
        }),
        preview,
      };
    }
    // Rows without a token are dropped, and the field is left out of the result altogether when no
    // link remains.
    const links = committedInvitations(preview).flatMap(
      ({ email, invitationToken, invitationDeliveryStatus }) =>
        invitationToken
          ? { email, path: scope.invitationLink(invitationToken), deliveryStatus: invitationDeliveryStatus }
          : [],
    );
    return {
      kind: "success",
      message: memberImportCommitMessage(scope, preview),
      preview,
      ...(links.length > 0 && { issuedInvitationLinks: links }),
    };
  } catch (failure) {
    return {
      kind: "error",
      message: errorMessage(failure, { ...memberErrors, fallback: "members.import.failed" }, t),
    };
  } finally {
    // Runs after a failed commit as well as a successful one. It isn't awaited, so the result
    // doesn't wait for the names.
    if (step === "commit") void scope.refreshNames();
  }
}
