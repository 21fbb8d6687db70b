/*
 * Edits the workspace's name, description, agent context, prefix and icon in one form with a save
 * bar. Typed texts are kept as changes over the `workspace` prop, and a picked icon is kept apart
 * with its preview and its upload. Saving goes through `useWorkspaceEdit`, which can load the
 * current workspace with `onLoad`, and then to `onSave`. Success and the discard button both drop
 * the local changes, after which the form shows the props again.
 */
import { useState } from "react";
import { FormError } from "../../components/forms/FormError.tsx";
import { Input, Textarea } from "../../components/forms/Input.tsx";
import { Avatar } from "../../components/identity/Avatar.tsx";
import type { PickedAvatar } from "../../components/identity/avatarFromFile.ts";
import { AvatarUploadButton } from "../../components/identity/AvatarUploadButton.tsx";
import { SettingsRow, SettingsSection } from "../../components/layout/Settings.tsx";
import { errorMessage } from "../../data/errorMessage.ts";
import { useMutation } from "../../data/useMutation.ts";
import { useShownText } from "../../i18n/useShownText.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { settingsErrors } from "../errors.ts";
import { useWorkspaceEdit, workspaceTexts, type WorkspaceTexts } from "../../workspace/useWorkspaceEdit.ts";
import { SaveBar } from "../SaveBar.tsx";

/**
 * The fields with an input of their own. The list gives `control` its type and is what the save
 * bar compares, so a new text field must be added here to count as a change. The slug is only
 * displayed and is left out.
 */
const TEXT_FIELDS = ["name", "description", "agentContext", "workItemPrefix"] as const;

type TextField = (typeof TEXT_FIELDS)[number];

interface ProductSettingsWorkspacePanelProps {
  readonly workspace: WorkspaceTexts;
  readonly iconUrl: string | undefined;
  readonly canManage: boolean;
  /**
   * `seen` is the state of the workspace that the input is based on, and `avatar` is there only
   * when a new icon was picked.
   */
  readonly onSave: (
    input: WorkspaceTexts & { readonly avatar?: PickedAvatar["upload"] },
    seen: WorkspaceTexts,
  ) => Promise<unknown>;
  /** The workspace as it stands now. */
  readonly onLoad: () => Promise<WorkspaceTexts>;
}

export function ProductSettingsWorkspacePanel({
  workspace,
  iconUrl,
  canManage,
  onSave,
  onLoad,
}: ProductSettingsWorkspacePanelProps) {
  const t = useTranslate();
  // Only what was typed, so that the other fields follow changes made elsewhere.
  const [edits, setEdits] = useState<Partial<WorkspaceTexts>>({});
  // `preview` is what the avatar shows before saving, and `upload` is what gets sent. Undefined
  // means that the icon stays as it is.
  const [icon, setIcon] = useState<PickedAvatar>();
  const [iconError, setIconError] = useShownText();
  // With the name "Acme" in the props and `{ name: "Acme 2" }` in the edits, the form shows "Acme
  // 2", and the description still follows the props.
  const values = { ...workspace, ...edits };
  const { name, slug, workItemPrefix } = values;
  // Description and agent context may be empty; name and prefix may not, and spaces alone don't
  // count.
  const invalid = name.trim() === "" || workItemPrefix.trim() === "";

  // Also clears the message of an earlier failed pick, which would otherwise stay beside an icon
  // that worked.
  function pickIcon(picked: PickedAvatar | undefined) {
    setIcon(picked);
    setIconError();
  }
  function discard() {
    setEdits({});
    pickIcon(undefined);
  }
  const write = useWorkspaceEdit(workspace, values, onLoad);
  // The avatar key is left out when no icon was picked, so a save of texts alone says nothing
  // about the icon. A failed save keeps edits and icon, because `discard` runs on success only.
  const save = useMutation(
    () =>
      write((texts, newest) =>
        onSave({ ...texts, ...(icon && { avatar: icon.upload }) }, workspaceTexts(newest)),
      ),
    {
      errors: settingsErrors,
      inlineError: true,
      successMessage: t("settings.notice.workspaceSaved"),
      onSuccess: discard,
    },
  );
  // Props shared by the four text controls. Without the right to manage they are disabled; during
  // a save they are read-only instead, so that nothing typed meanwhile is lost when success clears
  // the edits.
  const control = (field: TextField) => ({
    value: values[field],
    disabled: !canManage,
    readOnly: save.isPending,
    onValueChange: (value: string) => setEdits({ ...edits, [field]: value }),
  });

  return (
    <form
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and reload the page.
        event.preventDefault();
        // Enter in a text field can submit the form without the save bar, so the conditions are
        // checked here as well.
        if (canManage && !invalid) save.mutate();
      }}
    >
      <SettingsSection
        title={t("settings.general.workspace")}
        description={canManage ? undefined : t("settings.general.readonly")}
      >
        <SettingsRow
          label={t("settings.general.icon")}
          description={canManage && t("settings.general.uploadIconHint")}
          error={iconError}
        >
          <Avatar
            name={name}
            src={icon?.preview ?? iconUrl}
            shape="square"
            size="large"
            className="size-10"
          />
          {canManage && (
            <AvatarUploadButton
              label={t("settings.general.changeIcon")}
              disabled={save.isPending}
              onPick={pickIcon}
              onError={(error) => setIconError((t) => errorMessage(error, settingsErrors, t))}
            />
          )}
        </SettingsRow>
        <SettingsRow label={t("common.name")}>
          <Input maxLength={100} {...control("name")} />
        </SettingsRow>
        <SettingsRow label={t("desktop.workspace.slug")}>
          <code className="truncate font-mono text-sm text-muted">{slug}</code>
        </SettingsRow>
        <SettingsRow
          label={t("settings.general.issuePrefix")}
          description={t("settings.general.issuePrefixHint", { prefix: workItemPrefix.trim().toUpperCase() })}
        >
          <Input maxLength={10} spellCheck={false} className="uppercase" {...control("workItemPrefix")} />
        </SettingsRow>
        <SettingsRow stacked label={t("common.description")}>
          <Textarea
            rows={2}
            maxLength={2000}
            placeholder={t("settings.general.descriptionPlaceholder")}
            {...control("description")}
          />
        </SettingsRow>
        <SettingsRow
          stacked
          label={t("settings.general.context")}
          description={t("settings.general.contextHint")}
        >
          <Textarea
            rows={4}
            maxLength={8000}
            placeholder={t("settings.general.contextPlaceholder")}
            {...control("agentContext")}
          />
        </SettingsRow>
      </SettingsSection>
      <FormError text={save.errorText} className="pt-3" />
      {canManage && (
        <SaveBar
          label={t("common.save")}
          dirty={icon !== undefined || TEXT_FIELDS.some((field) => values[field] !== workspace[field])}
          busy={save.isPending}
          invalid={invalid}
          onDiscard={() => {
            discard();
            // Takes away the error of a failed save, which would otherwise remain under a form
            // that has no changes left.
            save.reset();
          }}
        />
      )}
    </form>
  );
}
