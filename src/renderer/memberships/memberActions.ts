/*
 * Carries out the commands of the members and organizations screens and reports each as a form
 * result. A member command runs through a single switch, with bulk commands going target by
 * target, and its failures are caught in one place; then the lists are reloaded, the viewer's own
 * profile is announced as changed where it applies, and the names are refreshed. Organization
 * commands take a shorter path of their own that reloads in every case.
 */
import { ACCOUNT_PREFERENCES_UPDATED_EVENT } from "@corvane/client-sdk/identity/accountPreferenceSync.ts";
import {
  invitationEmails,
  MAX_BATCH_MEMBERS,
  MAX_INVITATIONS_AT_ONCE,
} from "@corvane/client-sdk/memberships/memberRules.ts";
import { isVersionConflict } from "@corvane/client-sdk/validation/mergeEdit.ts";
import type { MessageKey } from "@corvane/localization";
import { errorMessage } from "@corvane/product-ui/data/errorMessage.ts";
import type {
  FormActionResult,
  IssuedInvitationLink,
  MemberCommand,
  OrganizationCommand,
  RemovalTarget,
} from "@corvane/product-ui/memberships/commands.ts";
import { memberErrors, organizationErrors } from "@corvane/product-ui/memberships/errors.ts";
import { PRODUCT_PROFILE_UPDATED_EVENT } from "@corvane/product-ui/profileEvents.ts";
import { followChanges } from "@corvane/product-ui/shell/tabs/OngoingWork.ts";
import type { ActionScope } from "./actionScope.ts";

const INVITATION_DAYS = 30;
/**
 * Limits the distinct messages shown for a batch, not the failures that are counted.
 */
const MAX_FAILURE_DETAILS = 3;

/**
 * Rejects an empty or oversized batch as a whole and otherwise returns it unchanged, so it can
 * stand right where the targets are used.
 */
function requireBatch<Target>(targets: readonly Target[]): readonly Target[] {
  if (targets.length === 0 || targets.length > MAX_BATCH_MEMBERS)
    throw new Error("DESKTOP_MEMBERSHIP_BATCH_INVALID");
  return targets;
}

/** One target after the other; a failure doesn't stop the rest. */
async function runBatch<Target>(
  { t }: ActionScope,
  targets: readonly Target[],
  successKey: MessageKey,
  change: (target: Target) => Promise<unknown>,
): Promise<FormActionResult> {
  const failures: string[] = [];
  // The check runs once, before the first change, so a batch of invalid size changes nothing.
  for (const target of requireBatch(targets)) {
    await change(target).catch((failure: unknown) => failures.push(errorMessage(failure, memberErrors, t)));
  }
  // With 5 targets of which 2 fail for the same reason, this gives 3 succeeded, 2 failed and a
  // single detail. When none succeeds, the details alone are the message.
  const succeeded = targets.length - failures.length;
  if (failures.length === 0) return { kind: "success", message: t(successKey, { count: succeeded }) };
  const details = [...new Set(failures)].slice(0, MAX_FAILURE_DETAILS).join("；");
  const partial = t("organizationActions.bulkMembersPartial", {
    failed: failures.length,
    succeeded,
    details,
  });
  return { kind: "error", message: succeeded > 0 ? partial : details };
}

/** Each difference is a write of its own, so those before a failure stay. */
async function updateMember(
  { memberships }: ActionScope,
  { actorId, current, next, ...form }: Extract<MemberCommand, { command: "update-member" }>,
): Promise<void> {
  // Starts with the form's version and is replaced by the one each write returns, so the position
  // change at the end passes the latest.
  let { version } = form;
  const changed = (field: keyof typeof next) => next[field] !== current[field];
  if (changed("displayName")) ({ version } = await memberships.changeDisplayName(actorId, next.displayName));
  if (changed("role")) ({ version } = await memberships.changeRole(actorId, next.role));
  // An empty choice is sent as undefined, here and for the supervisor and the position below.
  if (changed("organizationId"))
    ({ version } = await memberships.assignOrganization(actorId, next.organizationId || undefined));
  if (changed("directSupervisorActorId")) {
    ({ version } = await memberships.assignDirectSupervisor(
      actorId,
      next.directSupervisorActorId || undefined,
    ));
  }
  // Travels with the employee and phone numbers when one of those changed, so that they make one
  // write. On its own it is sent with both numbers undefined.
  const gender = changed("gender") ? next.gender : undefined;
  if (changed("employeeNumber") || changed("phoneNumber")) {
    ({ version } = await memberships.changeExternalIdentifiers(
      actorId,
      next.employeeNumber,
      next.phoneNumber,
      gender,
    ));
  } else if (gender) {
    ({ version } = await memberships.changeExternalIdentifiers(actorId, undefined, undefined, gender));
  }
  // Has to stay last: it is the one write here that takes a version, and the writes before it may
  // have moved that on.
  if (changed("positionId")) await memberships.changePosition(actorId, version, next.positionId || undefined);
}

/**
 * Fills the caller's array of links instead of returning them, so links already issued survive
 * when a later step throws.
 */
async function runMemberCommand(
  scope: ActionScope,
  form: MemberCommand,
  links: IssuedInvitationLink[],
): Promise<FormActionResult> {
  const { memberships, t } = scope;
  const done = (key: MessageKey): FormActionResult => ({ kind: "success", message: t(key) });
  switch (form.command) {
    case "create": {
      const emails = invitationEmails(form.emails);
      // Counted after parsing and before the first invitation, so a list that is empty or too long
      // sends none.
      if (emails.length === 0 || emails.length > MAX_INVITATIONS_AT_ONCE)
        throw new Error("DESKTOP_INVITATION_INPUT_INVALID");
      for (const email of emails) {
        const { credential } = await memberships.invite({
          email,
          role: form.role,
          expiryDays: INVITATION_DAYS,
        });
        // Recorded right after each invitation. If the third of 3 fails, the links of the first 2
        // still reach the result.
        links.push({ email, path: scope.invitationLink(credential) });
      }
      return done("organizationActions.invitationCreated");
    }
    case "revoke":
      await memberships.revokeInvitation(form.invitationId);
      return done("organizationActions.invitationRevoked");
    case "change-role":
      await memberships.changeRole(form.actorId, form.role);
      return done("organizationActions.memberRoleUpdated");
    case "change-personal-assistant":
      await memberships.changePersonalAssistantEnabled(form.actorId, form.enabled, form.version);
      return done("organizationActions.memberUpdated");
    case "update-member":
      await updateMember(scope, form);
      return done("organizationActions.memberUpdated");
    case "change-organization":
      await memberships.assignOrganization(form.actorId, form.organizationId);
      return done("organizationActions.memberOrganizationUpdated");
    case "remove":
      await memberships.removeMember(form.actorId);
      return done("organizationActions.memberRemoved");
    case "bulk-change-role":
      return runBatch(scope, form.actorIds, "organizationActions.bulkMemberRoleUpdated", (actorId) =>
        memberships.changeRole(actorId, form.role),
      );
    case "bulk-change-organization": {
      const key = form.organizationId
        ? "organizationActions.bulkMemberOrganizationUpdated"
        : "organizationActions.bulkMemberOrganizationCleared";
      return runBatch(scope, form.actorIds, key, (actorId) =>
        memberships.assignOrganization(actorId, form.organizationId),
      );
    }
    case "preview-removal": {
      // The reads run side by side under the same size limit as the bulk changes, but one failed
      // read fails the whole preview.
      const impacts = requireBatch(form.actorIds).map(async (actorId) => ({
        actorId,
        ...(await memberships.loadMemberRemovalImpact(actorId)),
      }));
      return { kind: "idle", message: "", removalImpacts: await Promise.all(impacts) };
    }
    case "bulk-remove":
    case "remove-with-projects": {
      // Filled only once a removal has gone through, so after a partial failure the caller can
      // tell who is gone.
      const removedActorIds: string[] = [];
      // Targets from the form keep their plan and version; plain ids become targets without
      // either.
      const targets: readonly Partial<RemovalTarget>[] =
        "targets" in form ? form.targets : form.actorIds.map((actorId) => ({ actorId }));
      const result = await runBatch(
        scope,
        targets,
        "organizationActions.bulkMembersRemoved",
        async ({ actorId = "", plan, version }) => {
          await memberships.removeMember(actorId, plan, version);
          removedActorIds.push(actorId);
        },
      );
      return { ...result, removedActorIds };
    }
  }
}

/**
 * Turns every failure of the command into a result and then goes on, because a failed command may
 * have made some of its changes before it stopped.
 */
export async function memberAction(scope: ActionScope, form: MemberCommand): Promise<FormActionResult> {
  const links: IssuedInvitationLink[] = [];
  const running = followChanges(runMemberCommand(scope, form, links));
  const result = await running.catch((failure: unknown): FormActionResult => ({
    kind: "error",
    message: errorMessage(failure, memberErrors, scope.t),
  }));
  // A preview changes nothing, so it needs neither a reload nor fresh names.
  if (form.command === "preview-removal") return result;
  await scope.reload();
  // Applies to commands that name a single member; bulk commands carry no actorId and skip it. The
  // name bridge listens for the first event and reads the names again.
  if ("actorId" in form && form.actorId === scope.viewerId) {
    dispatchEvent(new Event(PRODUCT_PROFILE_UPDATED_EVENT));
    // The gender picks the default avatar, which the frame draws from the account.
    dispatchEvent(new Event(ACCOUNT_PREFERENCES_UPDATED_EVENT));
  }
  void scope.refreshNames();
  // Links are attached to an error result too, since those invitations exist even though the
  // command failed.
  return links.length > 0 ? { ...result, issuedInvitationLinks: links } : result;
}

export async function organizationAction(
  { memberships, t, reload }: ActionScope,
  form: OrganizationCommand,
): Promise<FormActionResult> {
  try {
    // The key is made from the command, so "create" gives organizationActions.created. A new
    // command needs a message whose name is the command plus "d".
    const message = t(`organizationActions.${form.command}d`);
    if (form.command === "create") {
      const { id } = await memberships.createOrganization(form.input);
      return { kind: "success", message, createdOrganizationId: id };
    }
    if (form.command === "update")
      await memberships.updateOrganization(form.organizationId, form.input, form.seen);
    else await memberships.deleteOrganization(form.organizationId);
    return { kind: "success", message };
  } catch (failure) {
    const message = errorMessage(failure, organizationErrors, t);
    // The flag is present only for a version conflict, which lets the form tell it apart from
    // other failures.
    return { kind: "error", message, ...(isVersionConflict(failure) && { isVersionConflict: true }) };
  } finally {
    // Runs before either result reaches the caller, so the list is reloaded after a failure as
    // well, for instance when somebody else's edit caused the conflict.
    await reload();
  }
}
