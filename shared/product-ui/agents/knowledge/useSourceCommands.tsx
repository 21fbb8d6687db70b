/*
 * Supplies the menu commands for knowledge sources, for one row or a whole selection alike. Most
 * commands run through apply, which hands the sources to a shared batch, some of them after a
 * confirmation. Editing access takes another path: it stores the chosen sources in state, which
 * opens a dialog with its own form and save loop. The caller gets the batch's selection and
 * pending flag, a function that builds the menu items, and the dialog to render.
 */
import type { KnowledgeSource } from "@corvane/client-sdk/agents/knowledge.ts";
import type { KnowledgeSourceAccess } from "@corvane/client-sdk/knowledge/sourceAccess.ts";
import { isSame, isVersionConflict } from "@corvane/client-sdk/validation/mergeEdit.ts";
import Archive from "lucide-react/icons/archive";
import ArchiveRestore from "lucide-react/icons/archive-restore";
import CircleStop from "lucide-react/icons/circle-stop";
import RefreshCw from "lucide-react/icons/refresh-cw";
import RotateCw from "lucide-react/icons/rotate-cw";
import Trash from "lucide-react/icons/trash";
import Users from "lucide-react/icons/users";
import { useState } from "react";
import { labelsOf } from "../../components/forms/choice.tsx";
import type { Icon } from "../../components/icon.tsx";
import { useMemberChoices } from "../../components/identity/useMemberChoices.tsx";
import { DropdownMenuItem } from "../../components/overlays/DropdownMenu.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { useConfirm } from "../../components/overlays/useConfirm.tsx";
import { useBatch } from "../../data/useBatch.ts";
import { useSharedEdit } from "../../data/useSharedEdit.ts";
import { useWriteForm } from "../../data/useWriteForm.ts";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import { useAgentsScreen } from "../context.ts";
import { KNOWLEDGE_ERRORS } from "../errors.ts";
import { agentsWrite } from "../writes.ts";
import { AccessFields, isCompleteAccess } from "./AccessFields.tsx";

type Sources = readonly KnowledgeSource[];

/** What is said of one source, with what is said of several. */
const NOTICES = {
  processing: "retriedMany",
  retrying: "retriedMany",
  terminated: "terminatedMany",
  accessSaved: "accessSavedMany",
  archived: "archivedMany",
  deleted: "deletedMany",
} as const;

interface SourceCommand {
  readonly label: string;
  readonly icon: Icon;
  readonly dangerous?: boolean;
  /**
   * Has to hold for every chosen source, or the command is left out of the menu.
   */
  readonly appliesTo: (source: KnowledgeSource) => boolean;
  readonly run: (sources: Sources) => void;
}

/**
 * Keyed by source id, so that in the shared edit each source's access is one field with its own
 * label.
 */
const accessOf = (sources: Sources): Readonly<Record<string, KnowledgeSourceAccess>> =>
  Object.fromEntries(sources.map(({ id, access }) => [id, access]));

/**
 * Gives all the chosen sources one and the same access. The sources prop is looked up afresh by
 * the parent on each render, while the access being edited stays in local state.
 */
function AccessDialog({
  sources,
  successMessage,
  onSaved,
  onClose,
}: {
  readonly sources: Sources;
  readonly successMessage: string;
  readonly onSaved: () => void;
  readonly onClose: () => void;
}) {
  const t = useTranslate();
  const format = useFormat();
  const { api } = useAgentsScreen();
  const members = useMemberChoices();
  // Starts from the first source's access, even where the others differ; saving then brings them
  // all to what the form shows.
  const [access, setAccess] = useState<KnowledgeSourceAccess>(
    sources[0]?.access ?? { visibility: "WORKSPACE", actorIds: [] },
  );
  // Empty parts are filtered out, so an access without listed members reads as its visibility
  // alone, with no trailing separator.
  const textOf = ({ visibility, actorIds }: KnowledgeSourceAccess) =>
    [t(`agents.knowledge.access.${visibility}`), format.list(labelsOf(members, actorIds))]
      .filter(Boolean)
      .join(" · ");
  const write = useSharedEdit(sources, accessOf(sources.map((source) => ({ ...source, access }))), {
    fieldsOf: accessOf,
    reloads: agentsWrite.invalidates,
    labels: Object.fromEntries(sources.map(({ id, displayName }) => [id, [displayName, textOf] as const])),
  });
  const form = useWriteForm(
    () =>
      write(async (fields, newest) => {
        // Failures are collected instead of thrown at once, so one refused source doesn't keep the
        // later ones from being saved.
        const failures: unknown[] = [];
        // Works through the newest sources one after another, sending each one's own version. A
        // source that already has the wanted access gets no request, so after a partial failure a
        // second attempt doesn't repeat what was saved.
        for (const { id, version, access: standing } of newest) {
          const { visibility, actorIds } = fields[id] ?? standing;
          // Each attempt goes on with those that are left.
          if (!isSame(fields[id], standing))
            await api
              .updateKnowledgeSourceAccess(id, version, visibility, actorIds)
              .catch((error: unknown) => failures.push(error));
        }
        // Only one error can be thrown, and a version conflict takes precedence. If the first
        // source fails for another reason and the third with a conflict, the conflict is the one
        // reported.
        if (failures.length > 0) throw failures.find(isVersionConflict) ?? failures[0];
      }),
    {
      ...agentsWrite,
      errors: KNOWLEDGE_ERRORS,
      successMessage,
      onSuccess() {
        onSaved();
        onClose();
      },
      onClose,
    },
  );
  return (
    <FormDialog
      {...form}
      size="small"
      title={t("agents.knowledge.access.edit")}
      submitDisabled={!isCompleteAccess(access)}
    >
      <AccessFields access={access} onChange={setAccess} />
    </FormDialog>
  );
}

/** What can be done to one knowledge source, or to several at once. */
export function useSourceCommands(listed: Sources) {
  const t = useTranslate();
  const confirm = useConfirm();
  const { api } = useAgentsScreen();
  const batch = useBatch<KnowledgeSource>({
    ...agentsWrite,
    errors: KNOWLEDGE_ERRORS,
    partialMessage: "agents.knowledge.notice.batchPartial",
  });
  // The sources whose access is being edited; undefined keeps the dialog closed.
  const [restricted, setRestricted] = useState<Sources>();

  // Picks the wording by count: one archived source uses the archived text, three use archivedMany
  // with the count 3.
  const noticeOf = (notice: keyof typeof NOTICES, count: number) =>
    count === 1
      ? t(`agents.knowledge.notice.${notice}`)
      : t(`agents.knowledge.notice.${NOTICES[notice]}`, { count });
  // Without a notice no success message is passed on, which is how restoring runs.
  const apply = (
    items: Sources,
    write: (id: string, version: number) => Promise<unknown>,
    notice?: keyof typeof NOTICES,
  ) =>
    batch.run({
      items,
      // The menu may hold an older copy of a source, so the version is taken from the current
      // list: chosen at version 3 and now listed at 4, it is sent with 4. A source no longer
      // listed falls back to its own version.
      apply: (item) => write(item.id, (listed.find(({ id }) => id === item.id) ?? item).version),
      successMessage: notice && noticeOf(notice, items.length),
    });
  // Builds a command's run function: the texts are fixed here, the sources arrive when the command
  // is chosen, and nothing is written unless the user confirms.
  const afterConfirming =
    (
      title: "agents.deleteTitle" | "agents.knowledge.reprocessTitle",
      description: string,
      confirmLabel: string,
      run: (items: Sources) => unknown,
    ) =>
    (items: Sources) => {
      // One source is named in the question; several are given as a count.
      const name =
        items.length === 1
          ? (items[0]?.displayName ?? "")
          : t("agents.controls.selection", { count: items.length });
      void confirm({ title: t(title, { name }), description, confirmLabel, dangerous: true }).then(
        (isConfirmed) => isConfirmed && run(items),
      );
    };

  const commands: SourceCommand[] = [
    { label: t("agents.knowledge.access.edit"), icon: Users, appliesTo: () => true, run: setRestricted },
    {
      label: t("common.retry"),
      icon: RotateCw,
      appliesTo: ({ status }) => status === "FAILED" || status === "TERMINATED",
      // API methods are handed over detached from api, here and in the commands below, so they
      // must not depend on this.
      run: (items) => void apply(items, api.retryKnowledgeSource, "retrying"),
    },
    {
      label: t("agents.knowledge.reprocess"),
      icon: RefreshCw,
      // Reprocessing sends no version, hence the small wrapper below that passes the id alone.
      appliesTo: ({ status, archived }) => status === "READY" && !archived,
      run: afterConfirming(
        "agents.knowledge.reprocessTitle",
        t("agents.knowledge.reprocessHint"),
        t("agents.knowledge.reprocess"),
        (items) => apply(items, (id) => api.processKnowledgeSource(id), "processing"),
      ),
    },
    {
      label: t("agents.knowledge.terminate"),
      icon: CircleStop,
      appliesTo: ({ status }) => status === "PROCESSING",
      run: (items) => void apply(items, api.terminateKnowledgeSource, "terminated"),
    },
    {
      label: t("agents.controls.archive"),
      icon: Archive,
      // The archived flag is separate from status. Archive and restore exclude each other, so a
      // selection that mixes archived and unarchived sources is offered neither.
      appliesTo: ({ archived }) => !archived,
      run: (items) => void apply(items, api.archiveKnowledgeSource, "archived"),
    },
    {
      label: t("agents.controls.restore"),
      icon: ArchiveRestore,
      appliesTo: ({ archived }) => archived,
      run: (items) => void apply(items, api.restoreKnowledgeSource),
    },
    {
      label: t("common.delete"),
      icon: Trash,
      dangerous: true,
      appliesTo: () => true,
      run: afterConfirming("agents.deleteTitle", t("common.irreversible"), t("common.delete"), (items) =>
        apply(items, api.deleteKnowledgeSource, "deleted"),
      ),
    },
  ];

  return {
    selection: batch.selection,
    isPending: batch.isPending,
    // Filters for the sources given by the caller, which need not be the batch's selection. While
    // a batch is pending the items stay visible but disabled.
    menuItems: (sources: Sources) =>
      commands
        .filter(({ appliesTo }) => sources.every(appliesTo))
        .map(({ label, icon, dangerous, run }) => (
          <DropdownMenuItem
            key={label}
            icon={icon}
            dangerous={dangerous}
            disabled={batch.isPending}
            onSelect={() => run(sources)}
          >
            {label}
          </DropdownMenuItem>
        )),
    dialog: restricted && (
      <AccessDialog
        sources={restricted.map((source) => listed.find(({ id }) => id === source.id) ?? source)}
        successMessage={noticeOf("accessSaved", restricted.length)}
        onSaved={() => {
          // The dialog saves outside the batch, so the saved sources are deselected here. With a,
          // b and c selected and a and b saved, c stays selected.
          const { keys, onChange } = batch.selection;
          onChange(new Set([...keys].filter((key) => restricted.every(({ id }) => id !== key))));
        }}
        onClose={() => setRestricted(undefined)}
      />
    ),
  };
}
