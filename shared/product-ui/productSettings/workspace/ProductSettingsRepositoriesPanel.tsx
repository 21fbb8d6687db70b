/*
 * Shows the workspace's repositories and, for those who may manage them, adds one by URL or
 * removes one after a confirmation. Both mutations belong to the caller; the panel starts them and
 * reads their pending and error state. A single state value serves as both the text of the add
 * dialog and the sign that it is open.
 */
import type { WorkspaceRepository } from "@corvane/client-sdk/productSettings/repositories.ts";
import FolderGit2 from "lucide-react/icons/folder-git-2";
import Plus from "lucide-react/icons/plus";
import Trash2 from "lucide-react/icons/trash-2";
import { useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { Alert } from "../../components/feedback/Alert.tsx";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { Field } from "../../components/forms/Field.tsx";
import { Input } from "../../components/forms/Input.tsx";
import { decorativeIcon } from "../../components/icon.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { useConfirm } from "../../components/overlays/useConfirm.tsx";
import type { Mutation } from "../../data/useMutation.ts";
import type { AsyncState } from "../../data/useQuery.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { ProductSettingsPanel, SettingsList, SettingsLoadState } from "../ProductSettingsPanel.tsx";

interface ProductSettingsRepositoriesPanelProps {
  readonly repositories: AsyncState<readonly WorkspaceRepository[]>;
  /**
   * False takes away the add and delete buttons and puts a read-only notice above the list.
   */
  readonly canManage: boolean;
  /** Takes the URL. */
  readonly add: Mutation<string>;
  /** Takes the id. */
  readonly remove: Mutation<string>;
}

/**
 * Loading and the empty list are left to `SettingsLoadState`, which calls the child function with
 * the loaded items. The add dialog sits beside it, so a first repository can be added while the
 * list is empty.
 */
export function ProductSettingsRepositoriesPanel({
  repositories,
  canManage,
  add,
  remove,
}: ProductSettingsRepositoriesPanelProps) {
  const t = useTranslate();
  const confirm = useConfirm();
  /** Undefined while the dialog is closed. */
  const [url, setUrl] = useState<string>();
  // Serves cancelling as well as a successful add. The mutation outlives the dialog, so it is
  // reset here; otherwise the error of a failed attempt would greet the user at the next opening.
  function close() {
    setUrl(undefined);
    add.reset();
  }
  // The question names the repository as `owner/name`, the same text as its row, while the
  // mutation takes the id. Declining ends here without a request.
  async function askToRemove({ id, owner, name }: WorkspaceRepository) {
    const title = t("desktop.settings.repositoryRemoveConfirm", { name: `${owner}/${name}` });
    const description = t("settings.repositories.removeHint");
    if (await confirm({ title, description, confirmLabel: t("common.delete"), dangerous: true }))
      remove.mutate(id);
  }
  // An empty string opens the dialog and undefined closes it, so the check for rendering has to be
  // `url !== undefined`: testing for a truthy value would keep the dialog shut at first and close
  // it whenever the field is cleared. For a reader `actions` is `false`, which React renders as
  // nothing.
  const actions = canManage && (
    <Button tone="primary" icon={Plus} onClick={() => setUrl("")}>
      {t("settings.repositories.add")}
    </Button>
  );
  // Submitting waits for `add.run` and closes only on a truthy result. After a failure the dialog
  // stays open with the typed URL, and the mutation's error text appears under the field. The
  // delete button looks for its own id among the pending inputs, so removing one repository
  // doesn't mark the others as busy.
  return (
    <ProductSettingsPanel
      title={t("settings.repositories.title")}
      description={t("settings.repositories.description")}
      actions={actions}
    >
      {!canManage && <Alert tone="info">{t("desktop.settings.repositoriesReadonly")}</Alert>}
      <SettingsLoadState
        query={repositories}
        empty={<EmptyState icon={FolderGit2} title={t("settings.repositories.empty")} className="grow-0" />}
      >
        {(items) => (
          <SettingsList aria-label={t("settings.repositories.title")}>
            {items.map((item) => (
              <li key={item.id} className="flex items-center gap-3 px-4 py-2.5">
                {decorativeIcon(FolderGit2, "text-muted")}
                <div className="min-w-0 grow">
                  <p className="truncate font-medium">{`${item.owner}/${item.name}`}</p>
                  <p className="truncate text-sm text-muted">{item.url}</p>
                </div>
                {canManage && (
                  <IconButton
                    icon={Trash2}
                    label={t("common.delete")}
                    busy={remove.pendingInputs.includes(item.id)}
                    onClick={() => void askToRemove(item)}
                  />
                )}
              </li>
            ))}
          </SettingsList>
        )}
      </SettingsLoadState>
      {url !== undefined && (
        <FormDialog
          title={t("settings.repositories.add")}
          submitLabel={t("common.add")}
          submitDisabled={url.trim() === ""}
          busy={add.isPending}
          onSubmit={() => void add.run(url).then((added) => added && close())}
          onClose={close}
        >
          <Field
            label={t("desktop.settings.repositoryUrl")}
            description={t("settings.repositories.addDescription")}
            error={add.errorText}
          >
            <Input
              maxLength={2048}
              spellCheck={false}
              placeholder="https://"
              value={url}
              onValueChange={setUrl}
            />
          </Field>
        </FormDialog>
      )}
    </ProductSettingsPanel>
  );
}
