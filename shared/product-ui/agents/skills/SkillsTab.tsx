/*
 * Lists a worker's skills in a table, or shows an empty state, and offers two ways to add one:
 * uploading a package or picking from the library. The skills come from the tab's loaded data, and
 * the same list tells the library dialog what has been added already. The tab's own state is just
 * which dialog is open; both ways of adding go through the API with this worker as the owner.
 */
import type { OwnedSkill } from "@corvane/client-sdk/agents/ownedSkills.ts";
import Library from "lucide-react/icons/library";
import Puzzle from "lucide-react/icons/puzzle";
import Upload from "lucide-react/icons/upload";
import { useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { PageBody, Toolbar } from "../../components/layout/Page.tsx";
import { DataTable, type Column } from "../../components/lists/DataTable.tsx";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import { may, useAgentsScreen, workerRoute, type WorkerTabProps } from "../context.ts";
import { OwnedSkillControls } from "./OwnedSkillControls.tsx";
import { SkillLibraryDialog } from "./SkillLibraryDialog.tsx";
import { addLibrarySkill, uploadSkill } from "./skillPackage.ts";
import { SkillPackageDialog } from "./SkillPackageDialog.tsx";
import { SkillSummary } from "./SkillSummary.tsx";

export function SkillsTab({ worker, data: { skills } }: WorkerTabProps) {
  const t = useTranslate();
  const format = useFormat();
  const { api, navigate } = useAgentsScreen();
  // Undefined means closed. Both dialogs get the same close callback, which unmounts them and so
  // discards their state.
  const [dialog, setDialog] = useState<"upload" | "library">();
  const close = () => setDialog(undefined);
  const mayUpdate = may(worker, "UPDATE");
  const columns: Column<OwnedSkill>[] = [
    { id: "name", header: t("common.name"), cell: (skill) => <SkillSummary skill={skill} /> },
    {
      id: "source",
      header: t("agents.skills.source"),
      width: 110,
      className: "text-muted",
      // The key is built from the source, so each source value needs its own text under
      // agents.skills.origin.
      cell: ({ source }) => t(`agents.skills.origin.${source}`),
    },
    {
      id: "size",
      header: t("agents.skills.files"),
      width: 160,
      className: "text-muted",
      cell: (skill) =>
        t("skills.selection", { count: skill.fileCount, size: format.bytes(skill.totalBytes) }),
    },
    {
      id: "controls",
      header: t("common.actions"),
      hideHeader: true,
      width: 104,
      align: "end",
      // No onDeleted here: after a delete the user stays in the list.
      cell: (skill) => <OwnedSkillControls worker={worker} skill={skill} />,
    },
  ];
  // This is false without UPDATE, and React renders nothing for false, in the toolbar as well as
  // in the empty state.
  const buttons = mayUpdate && (
    <>
      <Button icon={Library} onClick={() => setDialog("library")}>
        {t("agents.skills.fromLibrary")}
      </Button>
      <Button icon={Upload} onClick={() => setDialog("upload")}>
        {t("agents.skills.upload")}
      </Button>
    </>
  );
  // Rows open the detail page only with UPDATE; otherwise onOpen is undefined. The library dialog
  // is given each skill's sourceSkillId and not its own id, because its rows are compared by
  // library id.
  return (
    <>
      {skills.length === 0 ? (
        <EmptyState
          icon={Puzzle}
          title={t("agents.skills.empty")}
          description={t("agents.skills.hint")}
          action={buttons}
        />
      ) : (
        <>
          <Toolbar end={buttons}>
            <p className="text-sm text-muted">{t("agents.skills.hint")}</p>
          </Toolbar>
          <PageBody>
            <DataTable
              aria-label={t("nav.skills")}
              columns={columns}
              rows={skills}
              rowKey={({ id }) => id}
              onOpen={mayUpdate ? ({ id }) => navigate(`${workerRoute(worker)}/skills/${id}`) : undefined}
            />
          </PageBody>
        </>
      )}
      {dialog === "upload" && (
        <SkillPackageDialog
          successMessage={t("agents.skills.uploaded")}
          onSave={(skill) => uploadSkill(api, worker, skill)}
          onClose={close}
        />
      )}
      {dialog === "library" && (
        <SkillLibraryDialog
          addedIds={skills.map(({ sourceSkillId }) => sourceSkillId)}
          onAdd={(skill) => addLibrarySkill(api, worker, skill)}
          onClose={close}
        />
      )}
    </>
  );
}
