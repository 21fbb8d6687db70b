/*
 * Lets the user browse a paged, searchable skill library and add skills from it row by row. The
 * view state holds source, search text and paging, and drives both the toolbar and the query.
 * Clicking the add button starts a write that may first ask about key files and then hands the
 * skill to onAdd. The dialog doesn't close itself after adding, so several skills can be added in
 * one visit.
 */
import {
  LIBRARY_SOURCES,
  type LibrarySource,
  type SelectableSkill,
} from "@corvane/client-sdk/agents/ownedSkills.ts";
import Library from "lucide-react/icons/library";
import { Button } from "../../components/buttons/Button.tsx";
import { Badge } from "../../components/feedback/Badge.tsx";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { SearchField } from "../../components/forms/SearchField.tsx";
import { SegmentedControl } from "../../components/forms/SegmentedControl.tsx";
import { Toolbar } from "../../components/layout/Page.tsx";
import type { Column } from "../../components/lists/DataTable.tsx";
import {
  Dialog,
  DialogBody,
  DialogContent,
  DialogDescription,
  DialogHeader,
  DialogTitle,
} from "../../components/overlays/Dialog.tsx";
import { useConfirm } from "../../components/overlays/useConfirm.tsx";
import { useQuery } from "../../data/useQuery.ts";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import { PagedTable, usePagedView } from "../../memberships/PagedTable.tsx";
import { AGENTS, useAgentsScreen } from "../context.ts";
import { OWNED_SKILL_ERRORS } from "../errors.ts";
import { useWrite } from "../writes.ts";
import { SkillSummary } from "./SkillSummary.tsx";

interface SkillLibraryDialogProps {
  /**
   * Library ids of the skills the worker has already. Rows found here show a badge in place of the
   * button. Undefined entries are allowed, for skills without such an id.
   */
  readonly addedIds: readonly (string | undefined)[];
  readonly onAdd: (skill: SelectableSkill) => Promise<unknown>;
  readonly onClose: () => void;
}

export function SkillLibraryDialog({ addedIds, onAdd, onClose }: SkillLibraryDialogProps) {
  const t = useTranslate();
  const format = useFormat();
  const confirm = useConfirm();
  const { api, keyFilesOf } = useAgentsScreen();
  const [view, setView] = usePagedView({ source: "PERSONAL" as LibrarySource, query: "" });
  // The view is part of the key, so each source, search and page is a query of its own.
  // keepPrevious leaves the old rows up while the next ones load.
  const skills = useQuery({
    key: [AGENTS, "skill-library", view],
    load: () => api.loadPersonalSkillPage(view),
    keepPrevious: true,
  });
  // Runs inside the write, so the row's button stays busy during the key lookup and the question
  // as well. If keyFilesOf rejects, onAdd is not reached and nothing is added.
  async function addIfMeant(skill: SelectableSkill) {
    // What the hub has, everybody can read already.
    const files = skill.source === "PERSONAL" ? await keyFilesOf(skill.id) : [];
    // An empty list skips the question through the short circuit. With two key files, both are
    // listed and only a confirmation lets the add go on.
    const isMeant =
      files.length === 0 ||
      (await confirm({
        title: t("agents.skills.keysTitle", { name: skill.name }),
        description: t("agents.skills.keysDetail", { files: format.list(files) }),
        confirmLabel: t("agents.skills.addWithKeys"),
        dangerous: true,
      }));
    // Declining is no error: the function resolves without adding anything.
    if (isMeant) await onAdd(skill);
  }
  // Concurrent writes let a second row be added while the first is still pending. pendingInputs
  // then holds both skills, and each row finds its own by id.
  const add = useWrite(addIfMeant, { errors: OWNED_SKILL_ERRORS, concurrent: true });
  const columns: Column<SelectableSkill>[] = [
    { id: "name", header: t("common.name"), cell: (skill) => <SkillSummary skill={skill} /> },
    {
      id: "add",
      header: t("common.actions"),
      hideHeader: true,
      width: 110,
      align: "end",
      cell: (skill) =>
        addedIds.includes(skill.id) ? (
          <Badge tone="success">{t("digitalEmployees.skills.personal.added")}</Badge>
        ) : (
          <Button
            size="compact"
            busy={add.pendingInputs.some(({ id }) => id === skill.id)}
            onClick={() => add.mutate(skill)}
          >
            {t("common.add")}
          </Button>
        ),
    },
  ];
  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent size="large" className="h-140">
        <DialogHeader>
          <DialogTitle>{t("agents.skills.fromLibrary")}</DialogTitle>
          <DialogDescription>{t("agents.skills.libraryHint")}</DialogDescription>
        </DialogHeader>
        <Toolbar
          end={
            <SearchField
              what={t("nav.skills")}
              value={view.query}
              onValueChange={(query) => setView({ query })}
            />
          }
        >
          <SegmentedControl
            aria-label={t("agents.skills.source")}
            value={view.source}
            choices={LIBRARY_SOURCES.map((value) => ({ value, label: t(`agents.skills.library.${value}`) }))}
            onValueChange={(source) => setView({ source })}
          />
        </Toolbar>
        <DialogBody className="flex flex-col">
          <PagedTable
            aria-label={t("nav.skills")}
            query={skills}
            columns={columns}
            rowKey={({ id }) => id}
            paging={view}
            onPagingChange={setView}
            empty={<EmptyState icon={Library} title={t("agents.skills.libraryEmpty")} />}
          />
        </DialogBody>
      </DialogContent>
    </Dialog>
  );
}
