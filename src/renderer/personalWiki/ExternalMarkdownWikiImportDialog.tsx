/*
 * Asks for a name and a folder, then writes a copy of an outside document into the active wiki.
 * The places to choose from come from a local snapshot, which is loaded when the dialog mounts.
 * Without an active wiki the form gives way to an offer to open one, and the snapshot is fetched
 * again after that. On success the dialog names the new path in a toast and asks its parent to
 * close it.
 */
import type { Locale } from "@corvane/localization";
import { AsyncView } from "@corvane/product-ui/components/feedback/AsyncView.tsx";
import { productToast } from "@corvane/product-ui/components/feedback/ProductToaster.tsx";
import { Field } from "@corvane/product-ui/components/forms/Field.tsx";
import { Input } from "@corvane/product-ui/components/forms/Input.tsx";
import { RadioGroup } from "@corvane/product-ui/components/forms/RadioGroup.tsx";
import { FormDialog } from "@corvane/product-ui/components/overlays/FormDialog.tsx";
import { useMutation } from "@corvane/product-ui/data/useMutation.ts";
import { useQuery } from "@corvane/product-ui/data/useQuery.ts";
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import { NoWikiYet } from "@corvane/product-ui/personalWiki/dialogs/NoWikiYet.tsx";
import { WikiDirectoryPicker } from "@corvane/product-ui/personalWiki/dialogs/WikiDirectoryPicker.tsx";
import { useState } from "react";
import type { DesktopBridgeApi } from "../../bridge/api.ts";

/**
 * Holds for the prefilled title and for typing alike. The input's own limit does not shorten a
 * value set by code, so the title is cut separately.
 */
const MAX_NAME_LENGTH = 180;

/**
 * The text is copied as it is; the title is only the first suggestion for the name.
 */
export interface WikiImportDraft {
  readonly bodyMarkdown: string;
  readonly title: string;
}

interface ImportDialogProps {
  readonly controller: DesktopBridgeApi["personalWiki"];
  readonly draft: WikiImportDraft;
  readonly locale: Locale;
  /**
   * Called with false only, after a successful copy or when the user closes the dialog.
   */
  readonly onOpenChange: (isOpen: boolean) => void;
  readonly workspaceId: string;
}

/** Copies a document from outside into the open wiki. It is mounted only while it is open. */
export function ExternalMarkdownWikiImportDialog({
  controller,
  draft,
  locale,
  onOpenChange,
  workspaceId,
}: ImportDialogProps) {
  const t = useTranslate();
  // A title of 200 characters starts out as its first 180. Later changes to the draft don't reach
  // the field.
  const [name, setName] = useState(draft.title.slice(0, MAX_NAME_LENGTH));
  // The empty path stands for the root of the wiki, which is the choice until a folder is picked.
  const [parentPath, setParentPath] = useState("");
  // The trimmed name is both checked and sent, so a name of spaces alone counts as missing and
  // disables saving.
  const title = name.trim();
  // Keyed by workspace, so that another workspace does not get this one's folders.
  const destination = useQuery({
    key: ["personalWiki", "import", workspaceId],
    async load() {
      const { repositories, activeRepositoryId, index, entries } =
        await controller.localSnapshot(workspaceId);
      // Undefined if no wiki is active or the active id is not in the list. That one value
      // disables saving and brings up the offer to open a wiki.
      const repository = repositories.find(({ id }) => id === activeRepositoryId);
      const folders = entries.filter(({ kind }) => kind === "DIRECTORY");
      // Decides how a folder is picked: with an index the picker queries the repository itself,
      // without one the folders of the snapshot are listed as radio choices.
      return { repository, hasIndex: index !== undefined, folders };
    },
  });
  const repository = destination.data?.repository;
  // The fallback for the id is there for the type: the button is disabled while there is no
  // repository.
  const save = useMutation(
    async () =>
      controller.addReplyToRepository(workspaceId, repository?.id ?? "", {
        bodyMarkdown: draft.bodyMarkdown,
        parentPath,
        title,
      }),
    {
      inlineError: true,
      errors: { fallback: "personalWiki.addToWikiFailed" },
      // The path is taken from the answer, not put together from folder and name, so the toast
      // names what the bridge reports.
      onSuccess({ path }) {
        productToast.success(t("personalWiki.addedToWiki", { path }));
        onOpenChange(false);
      },
    },
  );
  return (
    <FormDialog
      title={t("personalWiki.addToWiki")}
      description={t("personalWiki.addExternalDocumentDescription")}
      submitLabel={t(save.isPending ? "personalWiki.addingToWiki" : "personalWiki.addToWiki")}
      submitDisabled={title === "" || !repository}
      busy={save.isPending}
      error={save.errorText}
      onSubmit={() => save.mutate()}
      onClose={() => onOpenChange(false)}
    >
      <AsyncView query={destination} errors={{ fallback: "personalWiki.actionFailed" }}>
        {({ repository: target, hasIndex, folders }) =>
          target ? (
            <>
              <Field
                label={t("personalWiki.noteName")}
                error={title === "" ? t("personalWiki.noteNameRequired") : undefined}
              >
                <Input
                  maxLength={MAX_NAME_LENGTH}
                  placeholder={t("personalWiki.noteNamePlaceholder")}
                  value={name}
                  onValueChange={setName}
                />
              </Field>
              {hasIndex ? (
                <WikiDirectoryPicker
                  query={(...query) => controller.queryRepository(workspaceId, ...query)}
                  repositoryId={target.id}
                  repositoryName={target.name}
                  locale={locale}
                  value={parentPath}
                  onValueChange={setParentPath}
                />
              ) : (
                <RadioGroup
                  aria-label={t("personalWiki.saveLocation")}
                  value={parentPath}
                  onValueChange={setParentPath}
                  choices={[
                    { value: "", label: t("personalWiki.repositoryRoot", { name: target.name }) },
                    ...folders.map(({ path }) => ({ value: path, label: path.replaceAll("/", " / ") })),
                  ]}
                />
              )}
            </>
          ) : (
            <NoWikiYet
              openRepository={async () => controller.openRepository(workspaceId)}
              onOpened={destination.refetch}
            />
          )
        }
      </AsyncView>
    </FormDialog>
  );
}
