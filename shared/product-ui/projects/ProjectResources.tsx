/*
 * Lists the links, repositories and other references kept with a project, and provides the dialog
 * that adds one. The two parts do not call each other: the list's onAdd tells the page to open the
 * dialog. Adding and removing both run through the callbacks given and then invalidate the
 * PROJECTS queries, and the changed list returns as a prop, since no copy of it is held here.
 */
import type { DesktopProjectResource, ProjectResourceInput } from "@corvane/client-sdk/projects/records.ts";
import {
  MAX_RESOURCE_REFERENCE,
  projectResourceReferenceError,
} from "@corvane/client-sdk/projects/resources.ts";
import FileText from "lucide-react/icons/file-text";
import Folder from "lucide-react/icons/folder";
import FolderGit2 from "lucide-react/icons/folder-git-2";
import Link from "lucide-react/icons/link";
import Plus from "lucide-react/icons/plus";
import X from "lucide-react/icons/x";
import { useState } from "react";
import { CopyButton } from "../components/buttons/CopyButton.tsx";
import { IconButton } from "../components/buttons/IconButton.tsx";
import { Field } from "../components/forms/Field.tsx";
import { Input } from "../components/forms/Input.tsx";
import { Select } from "../components/forms/Select.tsx";
import { decorativeIcon } from "../components/icon.tsx";
import { FormDialog } from "../components/overlays/FormDialog.tsx";
import { useConfirm } from "../components/overlays/useConfirm.tsx";
import { useMutation } from "../data/useMutation.ts";
import { useWriteForm } from "../data/useWriteForm.ts";
import { useTranslate } from "../i18n/useTranslate.ts";
import { FieldButton } from "../workItems/fields/pickers.tsx";
import { PROJECTS } from "./dialogs.tsx";

/**
 * What the dialog offers. LOCAL_DIRECTORY is missing on purpose of the list below, which can show
 * such a resource though none can be added here.
 */
const ADDABLE_TYPES = ["URL", "REPOSITORY", "DOCUMENT"] as const;
/**
 * Looked up by the type of each listed resource, so a new type needs an entry here before it can
 * be drawn.
 */
const ICONS = { URL: Link, REPOSITORY: FolderGit2, DOCUMENT: FileText, LOCAL_DIRECTORY: Folder };

export function AddResourceDialog(props: {
  readonly onAdd: (input: ProjectResourceInput) => Promise<unknown>;
  readonly onClose: () => void;
}) {
  const t = useTranslate();
  // Changing the type keeps the reference already typed; it is merely checked again under the new
  // type.
  const [input, setInput] = useState<ProjectResourceInput>({ type: "URL", reference: "", label: "" });
  // Holds back the messages until the first attempt to submit. After that they follow the typing,
  // as they are worked out on each render.
  const [submitted, setSubmitted] = useState(false);
  // Either falsy or the key of the message to show. The type is part of the check, so switching it
  // can raise or settle a problem.
  const problem = projectResourceReferenceError(input.type, input.reference);
  // A name of spaces alone becomes empty and so counts as missing.
  const label = input.label.trim();
  // The trimmed values come after the spread and replace what was typed. The reference can still
  // be refused on saving, despite the check above, and that refusal has its own message.
  const form = useWriteForm(() => props.onAdd({ ...input, reference: input.reference.trim(), label }), {
    errors: {
      DESKTOP_PROJECT_RESOURCE_REFERENCE_INVALID: "projects.resources.validation.referenceInvalid",
      fallback: "projects.resources.addFailed",
    },
    successMessage: t("projects.resources.added"),
    invalidates: [[PROJECTS]],
    onClose: props.onClose,
  });
  // The onSubmit here must follow the spread of form, because it replaces the form's own and calls
  // it only once the input passes.
  return (
    <FormDialog
      {...form}
      title={t("projects.resources.add")}
      submitLabel={t("common.add")}
      onSubmit={() => {
        // Set before the check, so that a refused attempt makes its reasons visible.
        setSubmitted(true);
        if (!problem && label) form.onSubmit();
      }}
    >
      <Field
        label={t("common.name")}
        error={submitted && !label ? t("projects.validation.required") : undefined}
      >
        <Input
          maxLength={200}
          value={input.label}
          onValueChange={(text) => setInput({ ...input, label: text })}
        />
      </Field>
      <Field label={t("projects.resources.type")}>
        <Select<ProjectResourceInput["type"]>
          value={input.type}
          choices={ADDABLE_TYPES.map((value) => ({
            value,
            label: t(`projects.resources.${value}`),
            icon: decorativeIcon(ICONS[value], "text-muted"),
          }))}
          onValueChange={(type) => setInput({ ...input, type })}
        />
      </Field>
      <Field label={t("projects.resources.reference")} error={submitted && problem ? t(problem) : undefined}>
        <Input
          spellCheck={false}
          maxLength={MAX_RESOURCE_REFERENCE}
          placeholder={input.type === "DOCUMENT" ? undefined : "https://"}
          value={input.reference}
          onValueChange={(reference) => setInput({ ...input, reference })}
        />
      </Field>
    </FormDialog>
  );
}

interface ProjectResourcesProps {
  readonly resources: readonly DesktopProjectResource[];
  readonly editable: boolean;
  readonly onAdd: () => void;
  /**
   * Its promise is what the mutation follows to know which removals are still running.
   */
  readonly onRemove: (resourceId: string) => Promise<unknown>;
}

export function ProjectResources({ resources, editable, onAdd, onRemove }: ProjectResourcesProps) {
  const t = useTranslate();
  const confirm = useConfirm();
  // Several removals may run at once. The pending inputs are resource ids, so a row's button is
  // busy for its own removal and not for another's.
  const remove = useMutation(onRemove, {
    concurrent: true,
    errors: { fallback: "projects.resources.removeFailed" },
    successMessage: t("projects.resources.removed"),
    invalidates: [[PROJECTS]],
  });
  // Nothing is removed unless the question is answered with yes. The label serves the title alone;
  // the mutation gets the id, which stays unambiguous when two resources share a label.
  async function confirmRemoval({ id, label }: DesktopProjectResource): Promise<void> {
    const title = t("projects.resources.removeTitle", { name: label });
    if (
      await confirm({
        title,
        description: t("common.irreversible"),
        confirmLabel: t("common.remove"),
        dangerous: true,
      })
    )
      remove.mutate(id);
  }
  return (
    <>
      <ul>
        {resources.map((resource) => (
          <li key={resource.id} className="group/resource flex h-8 items-center gap-2">
            {decorativeIcon(ICONS[resource.type], "text-muted")}
            {/* Another member's file address is never handed to the system, which might run it. */}
            {/^https?:\/\//i.test(resource.reference) ? (
              <a
                href={resource.reference}
                title={resource.reference}
                target="_blank"
                rel="noreferrer"
                className="grow truncate hover:underline"
              >
                {resource.label}
              </a>
            ) : (
              <span title={resource.reference} className="grow truncate">
                {resource.label}
              </span>
            )}
            <span className="-mr-1.5 flex opacity-0 group-focus-within/resource:opacity-100 group-hover/resource:opacity-100">
              <CopyButton size="compact" text={resource.reference} />
              {editable && (
                <IconButton
                  size="compact"
                  icon={X}
                  label={t("common.remove")}
                  busy={remove.pendingInputs.includes(resource.id)}
                  onClick={() => void confirmRemoval(resource)}
                />
              )}
            </span>
          </li>
        ))}
      </ul>
      {editable ? (
        <FieldButton icon={Plus} className="-ml-2 text-muted" onClick={onAdd}>
          {t("projects.resources.add")}
        </FieldButton>
      ) : (
        resources.length === 0 && <p className="text-muted">{t("common.none")}</p>
      )}
    </>
  );
}
