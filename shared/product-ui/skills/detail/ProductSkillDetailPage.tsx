/*
 * Renders the page of one skill: a header with its controls, a line of facts, and tabs for files
 * and history. The exported component hands over to the detail view as soon as the query holds
 * data, and until then shows a plain header around the loading or error state. The detail view
 * owns the drafts, the leave guard and the open dialog, so they outlast a tab switch that unmounts
 * the file view. Most header and file changes run through the shared command object, while
 * creating a file, previewing and the two dialogs call the actions directly.
 */
import type { SkillDetailModel } from "@corvane/client-sdk/skills/pageModels.ts";
import Pencil from "lucide-react/icons/pencil";
import Upload from "lucide-react/icons/upload";
import { useState } from "react";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import { Badge } from "../../components/feedback/Badge.tsx";
import { Select } from "../../components/forms/Select.tsx";
import { useMemberNames } from "../../components/identity/memberDirectory.ts";
import { Page, PageBody, PageHeader } from "../../components/layout/Page.tsx";
import { Tabs } from "../../components/layout/Tabs.tsx";
import { DropdownMenuItem } from "../../components/overlays/DropdownMenu.tsx";
import { RelativeTime } from "../../components/text/RelativeTime.tsx";
import type { ErrorTable } from "../../data/errorMessage.ts";
import type { AsyncState } from "../../data/useQuery.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useConfirmDiscard, useLeaveGuard } from "../../shell/tabs/useLeaveGuard.ts";
import { documentPreview } from "../../workAttachments/documentPreview.ts";
import type { SkillActions } from "../actions.ts";
import { AddFromHubButton, mayUpdate, SkillAvatar, SkillMenu, SkillSwitch } from "../SkillControls.tsx";
import { SkillTextsDialog } from "../SkillTextsDialog.tsx";
import { useSkillCommands } from "../useSkillCommands.ts";
import { ReplaceDialog } from "./dialogs.tsx";
import { SkillFiles } from "./SkillFiles.tsx";
import { SkillHistory } from "./SkillHistory.tsx";
import { useFileDrafts } from "./useFileDrafts.ts";

/**
 * Both named codes lead to the same text, so an invalid ID reads to the user like a skill that
 * does not exist.
 */
const LOAD_ERRORS: ErrorTable = {
  KNOWLEDGE_NOT_FOUND: "skills.notFound",
  DESKTOP_SKILL_ID_INVALID: "skills.notFound",
  fallback: "skills.serviceUnavailable",
};

interface DetailProps {
  /** Names the account and the workspace. */
  readonly draftPrefix: string;
  /**
   * Wrapped by `useSkillCommands` for the buttons and menus, and also called directly where a
   * dialog needs the result or the rejection itself.
   */
  readonly actions: SkillActions;
  /** The user's role allows personal skills. */
  readonly canCreate: boolean;
  /**
   * Also runs after the skill was deleted from the menu. That call skips the leave guard, so no
   * question about unsaved drafts comes up for a skill that is gone.
   */
  readonly onBack: () => void;
}

function SkillDetail({
  skill,
  draftPrefix,
  actions,
  canCreate,
  onBack,
}: DetailProps & { readonly skill: SkillDetailModel }) {
  const t = useTranslate();
  const nameOf = useMemberNames();
  const commands = useSkillCommands(actions);
  // The skill ID is part of the key so that drafts of two skills never mix: with the prefix `a:w`,
  // the skill `s1` keeps its drafts under `a:w:s1`.
  const drafts = useFileDrafts(`${draftPrefix}:${skill.id}`);
  // Leaving the files tab unmounts `SkillFiles`, which forgets the chosen file. The drafts stay,
  // because they are held in this component.
  const [tab, setTab] = useState<"files" | "history">("files");
  // One value for both dialogs, so they cannot be open together; undefined means that neither is.
  const [dialog, setDialog] = useState<"edit" | "replace">();
  const closeDialog = () => setDialog(undefined);
  // Handed down for cancelling the edit of a single file, whereas `confirmLeave` covers going back
  // from the whole page.
  const confirmDiscard = useConfirmDiscard();
  // Depends on changed drafts only. A file that was opened for editing but still has its original
  // text does not hold the user back.
  const confirmLeave = useLeaveGuard(drafts.isDirty);
  // Decides between two displays of the category, so that it never shows twice. With update rights
  // and at least one hub category the header offers a select; otherwise a badge shows
  // `categoryName`, if there is one.
  const choosesCategory = mayUpdate(skill) && skill.skillHubCategories.length > 0;

  // Saving a file goes through `commands` and yields a boolean, which tells the file pane whether
  // to drop the draft. Creating one calls `actions.upsertFile` directly, so that a rejection
  // reaches the form of the dialog and the stored path can be selected afterwards. In the edit
  // dialog, `version` comes after the spread and therefore replaces `skill.version` with the
  // version that the dialog passes.
  return (
    <Page>
      <PageHeader
        onBack={() => void confirmLeave(onBack)}
        leading={<SkillAvatar skill={skill} className="size-10" />}
        title={skill.name}
        description={skill.description}
        meta={
          <>
            <Badge>{t(`skills.layer.${skill.layer}`)}</Badge>
            {skill.categoryName && !choosesCategory && <Badge>{skill.categoryName}</Badge>}
            {!skill.enabled && <Badge tone="warning">{t("skills.disabled")}</Badge>}
          </>
        }
        actions={
          <>
            {mayUpdate(skill) && <SkillSwitch skill={skill} commands={commands} />}
            {choosesCategory && (
              <Select
                aria-label={t("skills.skillHub.category")}
                placeholder={t("skills.skillHub.noCategory")}
                className="w-36"
                value={skill.categoryId}
                choices={skill.skillHubCategories.map(({ id, name }) => ({ value: id, label: name }))}
                onValueChange={(id) => commands.assignCategory(skill, id)}
              />
            )}
            {skill.marketStatus && canCreate && <AddFromHubButton skill={skill} commands={commands} />}
            <SkillMenu skill={skill} commands={commands} onDeleted={onBack}>
              {mayUpdate(skill) && (
                <>
                  <DropdownMenuItem icon={Pencil} onSelect={() => setDialog("edit")}>
                    {t("skills.detail.edit")}
                  </DropdownMenuItem>
                  <DropdownMenuItem icon={Upload} onSelect={() => setDialog("replace")}>
                    {t("skills.detail.replaceImport")}
                  </DropdownMenuItem>
                </>
              )}
            </SkillMenu>
          </>
        }
      />
      <p className="flex shrink-0 gap-4 px-6 pb-1 text-sm text-muted">
        <span className="truncate">{nameOf(skill.ownerActorId, skill.ownerDisplayName)}</span>
        <span>{t("skills.detail.versionNumber", { version: skill.version })}</span>
        <RelativeTime value={skill.updatedAt} />
        {skill.usageCount > 0 && <span>{t("skills.detail.usage", { count: skill.usageCount })}</span>}
      </p>
      <Tabs
        aria-label={skill.name}
        value={tab}
        onValueChange={setTab}
        tabs={[
          { value: "files", label: t("skills.detail.files"), count: skill.files.length },
          { value: "history", label: t("skills.detail.history") },
        ]}
      >
        {tab === "files" ? (
          <SkillFiles
            files={skill.files}
            editable={mayUpdate(skill)}
            isBusy={commands.isBusy(skill)}
            saveFile={(file) => commands.saveFile(skill, file)}
            createFile={async (file) => (await actions.upsertFile(skill, file, true)).path}
            loadPreview={async ({ path }) => documentPreview(await actions.loadFilePreview(skill, path))}
            onDownload={(path) => commands.downloadFile(skill, path)}
            onRemove={(path) => void commands.removeFile(skill, path)}
            drafts={drafts}
            confirmDiscard={confirmDiscard}
          />
        ) : (
          <SkillHistory skill={skill} />
        )}
      </Tabs>
      {dialog === "edit" && (
        <SkillTextsDialog
          skill={skill}
          onSave={(texts, version) => actions.updateSkill({ ...skill, version }, texts)}
          onClose={closeDialog}
        />
      )}
      {dialog === "replace" && <ReplaceDialog skill={skill} actions={actions} onClose={closeDialog} />}
    </Page>
  );
}

/**
 * Data takes precedence over the other states of the query. As long as `query.data` is set, the
 * detail view stays mounted with its tab, dialog and drafts, even if the query is loading again or
 * has failed.
 */
export function ProductSkillDetailPage({
  query,
  ...props
}: DetailProps & { readonly query: AsyncState<SkillDetailModel> }) {
  const t = useTranslate();
  if (query.data) return <SkillDetail skill={query.data} {...props} />;
  // Reached only without data, so `AsyncView` is here for its loading and error states and its
  // child has nothing to render. Going back needs no guard, since no drafts are mounted yet.
  return (
    <Page>
      <PageHeader title={t("nav.skills")} onBack={props.onBack} />
      <PageBody>
        <AsyncView query={query} errors={LOAD_ERRORS}>
          {() => null}
        </AsyncView>
      </PageBody>
    </Page>
  );
}
