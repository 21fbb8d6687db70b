/*
 * Lists the revisions of a skill in a table with version, change, author and time, or an empty
 * state when the history is unavailable. The rows come with the loaded skill, so opening the
 * history starts no query for them here.
 */
import type { SkillDetailModel } from "@corvane/client-sdk/skills/pageModels.ts";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { PageBody } from "../../components/layout/Page.tsx";
import { useMemberNames } from "../../components/identity/memberDirectory.ts";
import { DataTable } from "../../components/lists/DataTable.tsx";
import { RelativeTime } from "../../components/text/RelativeTime.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";

export function SkillHistory({ skill }: { readonly skill: SkillDetailModel }) {
  const t = useTranslate();
  const nameOf = useMemberNames();
  // The flag, not the length of the list, decides. An available history without revisions still
  // gets the table.
  if (!skill.revisionsAvailable) return <EmptyState title={t("skills.detail.historyUnavailable")} />;
  return (
    <PageBody>
      <DataTable
        aria-label={t("skills.detail.history")}
        rows={skill.revisions}
        rowKey={({ version }) => String(version)}
        columns={[
          { id: "version", header: t("skills.detail.version"), width: 96, cell: ({ version }) => version },
          {
            id: "change",
            header: t("skills.detail.change"),
            // The message key is built from `change`, so a new kind of change needs its own text
            // under `skills.detail.changes`. A revision without a path passes an empty string,
            // which keeps the placeholder filled.
            cell: ({ change, path = "" }) => t(`skills.detail.changes.${change}`, { path }),
          },
          {
            id: "author",
            header: t("skills.detail.changedBy"),
            width: 160,
            cell: ({ changedBy, changedByDisplayName }) => nameOf(changedBy, changedByDisplayName),
          },
          {
            id: "time",
            header: t("common.updatedAt"),
            width: 140,
            cell: ({ changedAt }) => <RelativeTime value={changedAt} />,
          },
        ]}
      />
    </PageBody>
  );
}
