/*
 * Lets the user manage the tree of agent categories: create, rename, move, archive and restore
 * them. The outer dialog lists the categories from the editor options and keeps which one is being
 * edited, and the inner form opens on top of it for that one or for a new one. Changes to an
 * existing category send the version they were based on. An edit goes through the shared edit,
 * which supplies the fields and the category to save against, while a creation sends the form's
 * own state.
 */
import type { AgentCategory } from "@corvane/client-sdk/agents/workers.ts";
import Archive from "lucide-react/icons/archive";
import ArchiveRestore from "lucide-react/icons/archive-restore";
import FolderTree from "lucide-react/icons/folder-tree";
import Pencil from "lucide-react/icons/pencil";
import Plus from "lucide-react/icons/plus";
import { useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import { Badge } from "../../components/feedback/Badge.tsx";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import type { Choice } from "../../components/forms/choice.tsx";
import { Combobox } from "../../components/forms/Combobox.tsx";
import { Field } from "../../components/forms/Field.tsx";
import { Input } from "../../components/forms/Input.tsx";
import {
  Dialog,
  DialogBody,
  DialogContent,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from "../../components/overlays/Dialog.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { useSharedEdit } from "../../data/useSharedEdit.ts";
import { useWriteForm } from "../../data/useWriteForm.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { activeOnly, treeChoices } from "../choices.tsx";
import { useAgentsScreen, useEditorOptions } from "../context.ts";
import { CATEGORY_ERRORS, LOAD_ERRORS } from "../errors.ts";
import { agentsWrite, useWrite } from "../writes.ts";

/**
 * Undefined means that a new category is being created, which decides the title, the messages and
 * the call that is made.
 */
interface CategoryDialogProps {
  readonly category: AgentCategory | undefined;
  readonly categories: readonly AgentCategory[];
  readonly onClose: () => void;
}

function CategoryDialog({ category, categories, onClose }: CategoryDialogProps) {
  const t = useTranslate();
  const { api } = useAgentsScreen();
  // Read once, when the dialog mounts. A later reload of the category does not overwrite what the
  // user has typed.
  const [name, setName] = useState(category?.name ?? "");
  const [parentId, setParentId] = useState(category?.parentId ?? "");
  // Compares and saves the two fields as strings, with "" for no parent, in the same shape as the
  // form state. The label of the parent turns its id into a name, since an id would tell the user
  // nothing.
  const write = useSharedEdit(
    category,
    { name, parentId },
    {
      fieldsOf: (shown) => ({ name: shown?.name ?? "", parentId: shown?.parentId ?? "" }),
      reloads: agentsWrite.invalidates,
      labels: {
        name: t("common.name"),
        parentId: [
          t("agents.category.parent"),
          (id) => categories.find((each) => each.id === id)?.name ?? "",
        ],
      },
    },
  );
  // Builds the input for both creating and updating. A new category has nothing to carry over, so
  // it gets "WORKSPACE" and two empty viewer lists.
  const inputOf = (fields: { readonly name: string; readonly parentId: string }, shown?: AgentCategory) => {
    // Renaming a restricted category must not open it to everybody.
    const { visibility = "WORKSPACE", memberViewerIds = [], workerViewerIds = [] } = shown ?? {};
    const { name: newName, parentId: parent } = fields;
    // The form uses "" for no parent, but the request must leave the parent undefined. A parent of
    // "" becomes undefined, and "c1" stays "c1".
    return { name: newName, parentId: parent || undefined, visibility, memberViewerIds, workerViewerIds };
  };
  // An update takes its fields and version from the arguments that write passes in, not from the
  // state or the category seen at render, so that the version matches the category whose viewers
  // are sent along.
  const form = useWriteForm(
    () =>
      category
        ? write((fields, shown) =>
            api.updateCategory(category.id, shown?.version ?? 0, inputOf(fields, shown)),
          )
        : api.createCategory(inputOf({ name, parentId })),
    {
      ...agentsWrite,
      successMessage: t(category ? "agents.category.updated" : "agents.category.created"),
      errors: { ...CATEGORY_ERRORS, fallback: `agents.category.${category ? "update" : "create"}Failed` },
      onClose,
    },
  );
  return (
    <FormDialog
      {...form}
      size="small"
      title={t(category ? "agents.category.edit" : "agents.category.create")}
      submitDisabled={name.trim() === ""}
    >
      <Field label={t("common.name")}>
        <Input maxLength={60} value={name} onValueChange={setName} />
      </Field>
      <Field label={t("agents.category.parent")}>
        <Combobox
          value={parentId}
          onValueChange={setParentId}
          choices={[
            { value: "", label: t("common.none") },
            ...treeChoices(activeOnly(categories), category?.id),
          ]}
        />
      </Field>
    </FormDialog>
  );
}

/**
 * The counts are keyed by category id and may still be undefined while the directory loads. A
 * category without a count shows 0.
 */
export function CategoriesDialog({
  counts,
  onClose,
}: {
  readonly counts: Readonly<Record<string, number>> | undefined;
  readonly onClose: () => void;
}) {
  const t = useTranslate();
  const { api } = useAgentsScreen();
  const options = useEditorOptions();
  // Empty until the options have loaded, so the code below needs no check for missing data.
  const categories = options.data?.categories ?? [];
  // Undefined keeps the form closed, "new" opens it blank, and a category opens it for that one.
  // The form is then given the entry with the same id from the latest list, and the one held here
  // only if the list no longer has it.
  const [edited, setEdited] = useState<AgentCategory | "new">();
  const archive = useWrite(({ id, version }: AgentCategory) => api.archiveCategory(id, version), {
    errors: { ...CATEGORY_ERRORS, fallback: "agents.category.archiveFailed" },
    successMessage: t("agents.category.archived"),
  });
  const restore = useWrite(({ id, version }: AgentCategory) => api.restoreCategory(id, version), {
    errors: { ...CATEGORY_ERRORS, fallback: "agents.category.restoreFailed" },
    successMessage: t("agents.category.restored"),
  });
  // Turns a tree choice back into its category to learn its lifecycle, version and rights. The
  // cast holds because the choices are made from this same list, so this function must not be
  // given choices from elsewhere.
  const row = ({ value, label, description }: Choice) => {
    const category = categories.find(({ id }) => id === value) as AgentCategory;
    const isActive = category.lifecycle === "ACTIVE";
    // One button serves both directions. It is busy only when this row's id is among the pending
    // inputs, so archiving one category leaves the buttons of the others usable. An archived
    // category cannot be edited until it is restored.
    const toggle = isActive ? archive : restore;
    return (
      <li key={value} className="flex min-h-10 items-center gap-2">
        <span className="truncate">
          {description && <span className="text-muted">{description} / </span>}
          {label}
        </span>
        {isActive ? (
          <span className="text-sm text-muted">{counts?.[value] ?? 0}</span>
        ) : (
          <Badge>{t("digitalEmployees.filter.disabled")}</Badge>
        )}
        {category.canManage && (
          <span className="ml-auto flex shrink-0">
            {isActive && (
              <IconButton
                size="compact"
                icon={Pencil}
                label={t("common.edit")}
                onClick={() => setEdited(category)}
              />
            )}
            <IconButton
              size="compact"
              icon={isActive ? Archive : ArchiveRestore}
              label={t(isActive ? "agents.controls.archive" : "agents.controls.restore")}
              busy={toggle.pendingInputs.some(({ id }) => id === value)}
              onClick={() => toggle.mutate(category)}
            />
          </span>
        )}
      </li>
    );
  };
  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent>
        <DialogHeader>
          <DialogTitle>{t("agents.category.manage")}</DialogTitle>
        </DialogHeader>
        <DialogBody>
          <AsyncView
            query={options}
            errors={LOAD_ERRORS}
            isEmpty={() => categories.length === 0}
            empty={<EmptyState icon={FolderTree} title={t("agents.category.empty")} />}
          >
            {() => <ul className="divide-y divide-line">{treeChoices(categories).map(row)}</ul>}
          </AsyncView>
        </DialogBody>
        <DialogFooter>
          <Button icon={Plus} onClick={() => setEdited("new")}>
            {t("agents.category.create")}
          </Button>
        </DialogFooter>
        {edited && (
          <CategoryDialog
            category={
              edited === "new" ? undefined : (categories.find(({ id }) => id === edited.id) ?? edited)
            }
            categories={categories}
            onClose={() => setEdited(undefined)}
          />
        )}
      </DialogContent>
    </Dialog>
  );
}
