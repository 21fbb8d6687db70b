/*
 * Confirms the removal of members and carries it out. The dialog sorts out whom the viewer may
 * remove, requests a preview of what the removal touches, and lets a new owner be picked for each
 * affected project. The previewed impacts and the picks are then turned into one command. If that
 * fails after some people were removed, they are left out and the preview runs again for the rest.
 */
import { memberRights } from "@corvane/client-sdk/memberships/memberRules.ts";
import type { WorkspaceMember } from "@corvane/client-sdk/memberships/records.ts";
import type { MemberRemovalImpact } from "@corvane/client-sdk/memberships/removal.ts";
import { useState, useId } from "react";
import { Alert } from "../../components/feedback/Alert.tsx";
import { ErrorState } from "../../components/feedback/AsyncView.tsx";
import { Field } from "../../components/forms/Field.tsx";
import { useMemberNames } from "../../components/identity/memberDirectory.ts";
import { Section } from "../../components/layout/Section.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { useQuery } from "../../data/useQuery.ts";
import { useTranslate, useFormat } from "../../i18n/useTranslate.ts";
import { useAction, useOrganizationMembers } from "../context.ts";
import type { MemberCommand } from "../commands.ts";
import { MemberPicker } from "../pickers.tsx";

const MAX_NAMES = 5;

/**
 * Ties each impact to its person, since sections, supervisors and targets are matched by actor id.
 */
type Impact = MemberRemovalImpact & { readonly actorId: string };

/**
 * Gives a formatter that cuts long lists. Up to five names are written out; of seven, the first
 * five are followed by one entry that counts the other 2.
 */
function useShortList(): (names: readonly string[]) => string {
  const t = useTranslate();
  const format = useFormat();
  return (names) =>
    format.list(
      names.length > MAX_NAMES
        ? [...names.slice(0, MAX_NAMES), t("members.bulk.others", { count: names.length - MAX_NAMES })]
        : names,
    );
}

/**
 * Somebody with neither projects nor direct reports can go without a plan.
 */
const isAffecting = ({ projects, directReportIds }: Impact) => projects.length + directReportIds.length > 0;

/**
 * Picks the simplest command that fits. With nobody affected, one person goes as a plain removal
 * and several as a bulk removal, both without versions. As soon as one is affected, the whole
 * group goes with plans, and members without projects carry an empty list.
 */
function removalCommand(
  impacts: readonly Impact[],
  recipientOf: (projectId: string) => string,
): MemberCommand {
  const actorIds = impacts.map(({ actorId }) => actorId);
  if (!impacts.some(isAffecting)) {
    return actorIds.length === 1 && actorIds[0]
      ? { command: "remove", actorId: actorIds[0] }
      : { command: "bulk-remove", actorIds };
  }
  // Reports go before their supervisors, whose removal would change their version.
  const supervisors = new Map(
    impacts.flatMap(({ actorId, directReportIds }) => directReportIds.map((id) => [id, actorId])),
  );
  // Counts the steps up the chain of supervisors in this group. If A leads B and B leads C, the
  // depths are 1, 2 and 3, so the descending sort below yields C, B, A. The recursion relies on
  // these links having no loop. Reports who are not being removed are in the map too, but have no
  // target to sort.
  const depth = (id: string | undefined): number => (id === undefined ? 0 : 1 + depth(supervisors.get(id)));
  const targets = impacts
    .toSorted((one, other) => depth(other.actorId) - depth(one.actorId))
    .map(({ actorId, version, projects }) => ({
      actorId,
      version,
      plan: { projects: projects.map(({ id }) => ({ projectId: id, recipientActorId: recipientOf(id) })) },
    }));
  return { command: "remove-with-projects", targets };
}

/**
 * A count of reports that toggles the shortened list of their names, which starts open.
 */
function DirectReports({ actorIds }: { readonly actorIds: readonly string[] }) {
  const t = useTranslate();
  const nameOf = useMemberNames();
  const shortList = useShortList();
  // Ties the button to the text it toggles. The paragraph stays in the document while hidden, so
  // the reference keeps its target.
  const detailId = useId();
  const [isOpen, setOpen] = useState(true);
  return (
    <div className="mb-3 flex flex-wrap items-baseline gap-2 text-sm">
      <button
        type="button"
        aria-pressed={isOpen}
        aria-controls={detailId}
        className="rounded-xl bg-warning-soft px-2 py-0.5 text-left text-xs font-medium text-warning-ink"
        onClick={() => setOpen(!isOpen)}
      >
        {t("members.removal.reports", { count: actorIds.length })}
      </button>
      <p id={detailId} hidden={!isOpen} className="text-muted">
        {t("members.removal.reportsLeft", { names: shortList(actorIds.map((id) => nameOf(id))) })}
      </p>
    </div>
  );
}

interface RemovalDialogProps {
  /**
   * May include people the viewer cannot manage; they are named in a warning and skipped, while
   * the others can still be removed.
   */
  readonly members: readonly WorkspaceMember[];
  /** Of the workspace; needed when the viewer may be among the members. */
  readonly ownerCount?: number | undefined;
  /**
   * Called after a removal that succeeded, once the close callback has run; not when the dialog is
   * cancelled.
   */
  readonly onRemoved?: (() => void) | undefined;
  readonly onClose: () => void;
}

/** Shows what a removal affects, and collects a new owner for each project. */
export function RemovalDialog({ members, ownerCount = Infinity, onRemoved, onClose }: RemovalDialogProps) {
  const t = useTranslate();
  const shortList = useShortList();
  const { viewer, memberAction } = useOrganizationMembers();
  // People whom a failed command removed all the same, kept so that the next attempt does not
  // include them again.
  const [removedIds, setRemovedIds] = useState<readonly string[]>([]);
  // Part of the preview's key. Raising it asks for a new preview, so the next command is built
  // from fresh impacts and versions.
  const [attempt, setAttempt] = useState(0);
  // Picks by project id. A project without one falls back to the viewer, so the form can be
  // submitted untouched. Being separate from the preview, the picks survive a new attempt.
  const [recipients, setRecipients] = useState<Readonly<Record<string, string>>>({});
  // Blocks when no owner would be left: of 2 owners, removing both gives 0, while removing one
  // gives 1 and may go on. The default of infinity turns this check off.
  const isBlocked = ownerCount - members.filter(({ role }) => role === "OWNER").length <= 0;
  const kept = members.filter((member) => !memberRights(viewer, member).manage);
  const targets = members.filter((member) => !kept.includes(member) && !removedIds.includes(member.actorId));
  const actorIds = targets.map(({ actorId }) => actorId);
  const preview = useQuery({
    key: ["memberRemoval", useId(), attempt],
    // Runs just when somebody is left to remove and the removal is not blocked.
    load: () => memberAction({ command: "preview-removal", actorIds }),
    enabled: !isBlocked && actorIds.length > 0,
  });
  const remove = useAction(memberAction, {
    inline: true,
    // Handles partial failure. Other results return early; after an error, the ids that did go are
    // added and the preview is requested anew for those remaining.
    onResult({ kind, removedActorIds = [] }) {
      if (kind !== "error") return;
      setRemovedIds((known) => [...known, ...removedActorIds]);
      setAttempt((known) => known + 1);
    },
    onSuccess() {
      onClose();
      onRemoved?.();
    },
  });

  // Submitting stays disabled until these are there, because the command is built from the
  // previewed people, versions and projects.
  const impacts = preview.data?.removalImpacts;
  const recipientOf = (projectId: string) => recipients[projectId] ?? viewer.actorId;
  const namesOf = (people: readonly WorkspaceMember[]) =>
    shortList(people.map(({ displayName }) => displayName));
  // The title counts everyone asked for when blocked, and otherwise just those the command will
  // cover.
  const count = isBlocked ? members.length : targets.length;
  // A project cannot be handed to somebody with the viewer role or to somebody in the same
  // removal; the picker disables both.
  return (
    <FormDialog
      dangerous
      title={t("members.bulk.removeTitle", { count })}
      description={
        isBlocked
          ? t("members.bulk.removeBlockedLastOwner")
          : count > 0 && t("members.bulk.removeDescription", { names: namesOf(targets) })
      }
      submitLabel={t("members.bulk.removeConfirm")}
      submitDisabled={!impacts}
      busy={remove.isPending}
      error={remove.error}
      onSubmit={() => impacts && remove.submit(removalCommand(impacts, recipientOf))}
      onClose={onClose}
    >
      {!isBlocked && kept.length > 0 && (
        <Alert tone="warning" className="mb-3">
          {t("members.removal.notManageable", { names: namesOf(kept) })}
        </Alert>
      )}
      {preview.isFetching && !impacts && (
        <p role="status" className="text-muted">
          {t("common.loading")}
        </p>
      )}
      {preview.data?.kind === "error" && (
        <ErrorState message={preview.data.message} onRetry={preview.refetch} />
      )}
      {impacts && !impacts.some(isAffecting) && (
        <p className="text-muted">{t("members.removal.nothingAffected")}</p>
      )}
      {impacts?.filter(isAffecting).map(({ actorId, projects, directReportIds }) => (
        <Section
          key={actorId}
          title={targets.find((member) => member.actorId === actorId)?.displayName ?? ""}
        >
          {directReportIds.length > 0 && <DirectReports actorIds={directReportIds} />}
          {projects.map(({ id, name }) => (
            <Field key={id} label={t("members.removal.recipient", { name })}>
              <MemberPicker
                value={recipientOf(id)}
                isDisabled={(member) => member.role === "VIEWER" || actorIds.includes(member.actorId)}
                onValueChange={(recipient) => setRecipients({ ...recipients, [id]: recipient })}
              />
            </Field>
          ))}
        </Section>
      ))}
    </FormDialog>
  );
}
