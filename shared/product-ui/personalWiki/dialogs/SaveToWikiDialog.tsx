/*
 * Saves a file or a note into a folder of the user's wiki. The destination is loaded first: it
 * tells which wiki to use, or that there is none, in which case the dialog offers to open a folder
 * and then asks again. With a wiki at hand the user picks a folder, and for a note also a name,
 * and both go to the caller's `save`. The path it returns is shown in a toast that can open the
 * result.
 */
import { useState } from "react";
import type { WorkbenchWikiDirectoryListing } from "../../../../src/shared/personalWiki/records.ts";
import { Field } from "../../components/forms/Field.tsx";
import { Input } from "../../components/forms/Input.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import { productToast } from "../../components/feedback/ProductToaster.tsx";
import type { ErrorTable } from "../../data/errorMessage.ts";
import { useMutation } from "../../data/useMutation.ts";
import { useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import type { QueryWiki } from "../types.ts";
import { NoWikiYet } from "./NoWikiYet.tsx";
import { useWikiDestination } from "./useWikiDestination.ts";
import { WikiDirectoryPicker } from "./WikiDirectoryPicker.tsx";

const MAX_NAME_LENGTH = 180;

/**
 * Serves both the loading of the destination and the saving. Several codes share a text where the
 * user would be told the same thing: three of them lead to `officeTooLarge`.
 */
const ERRORS: ErrorTable = {
  PERSONAL_WIKI_DOCUMENT_TOO_LARGE: "personalWiki.officeTooLarge",
  PERSONAL_WIKI_OFFICE_CONVERSION_UNAVAILABLE: "personalWiki.officeWithoutText",
  PERSONAL_WIKI_OFFICE_ENCRYPTED: "personalWiki.officeDamaged",
  PERSONAL_WIKI_OFFICE_FILE_INVALID: "personalWiki.officeSizeInvalid",
  PERSONAL_WIKI_OFFICE_ZIP64_UNSUPPORTED: "personalWiki.officeTooLarge",
  PERSONAL_WIKI_OFFICE_ZIP_INVALID: "personalWiki.officeDamaged",
  PERSONAL_WIKI_OFFICE_ZIP_TOO_LARGE: "personalWiki.officeTooLarge",
  fallback: "personalWiki.addToWikiFailed",
};

/**
 * `parentPath` is the folder inside the wiki, with "" for its top folder; the name is passed to
 * `save` separately.
 */
export interface WikiDestination {
  readonly repositoryId: string;
  readonly parentPath: string;
}

export interface WikiSave {
  /** Lets the user choose the folder of a wiki, for those who have none yet. */
  readonly openRepository: () => Promise<unknown>;
  /**
   * Supplies the id and the display name of the wiki that is saved to.
   */
  readonly loadDestination: () => Promise<WorkbenchWikiDirectoryListing>;
  readonly queryDirectories: QueryWiki;
  /**
   * Resolves with the path of what was saved, which the toast shows and `openSaved` receives.
   */
  readonly save: (destination: WikiDestination, name: string) => Promise<{ readonly path: string }>;
  /** Shows what was saved. */
  readonly openSaved: (repositoryId: string, path: string) => void;
}

/** Saves a text of the page as a note in the user's wiki. */
export interface WikiNoteSave extends Omit<WikiSave, "save"> {
  /**
   * Takes the title inside the note, where `save` takes a separate name. `WikiCopies` bridges the
   * two by passing the name from the dialog as `title`.
   */
  readonly saveNote: (
    note: { readonly title: string; readonly bodyMarkdown: string },
    destination: WikiDestination,
  ) => Promise<{ readonly path: string }>;
}

export interface SaveToWikiDialogProps extends WikiSave {
  /** Names what is saved. */
  readonly name: string;
  /** A new note, to which the user can give another name. */
  readonly isNote?: boolean;
  readonly onClose: () => void;
}

/** Asks for the folder of the open wiki that a file goes to. */
export function SaveToWikiDialog({
  name: initialName,
  isNote = false,
  openRepository,
  loadDestination,
  queryDirectories,
  save,
  openSaved,
  onClose,
}: SaveToWikiDialogProps) {
  const [t, locale] = [useTranslate(), useLocale()];
  const [parentPath, setParentPath] = useState("");
  // The input's `maxLength` limits typing but doesn't shorten a value set by code, so a note's
  // name of 200 characters is cut to its first 180 here. A file's name stays whole, since cutting
  // its end would take the extension with it.
  const [name, setName] = useState(isNote ? initialName.slice(0, MAX_NAME_LENGTH) : initialName);
  const { destination, hasNoWiki } = useWikiDestination(loadDestination);
  // Only a filler until the destination has loaded; submitting is disabled as long as
  // `destination.data` is missing.
  const repositoryId = destination.data?.repositoryId ?? "";
  // For " Plan " in the folder "Projects", `save` gets `parentPath` "Projects" and the name
  // "Plan". Being async, the function also turns an error thrown directly by `save` into a
  // rejection that the mutation can show.
  const saving = useMutation(async () => save({ repositoryId, parentPath }, name.trim()), {
    inlineError: true,
    errors: ERRORS,
    // Uses the path that came back, not the name that was typed. The toast's action keeps
    // `repositoryId` and `path` in its closure, so it still works after `onClose` has removed the
    // dialog.
    onSuccess({ path }) {
      productToast.success(t("personalWiki.addedToWiki", { path }), {
        action: { label: t("common.open"), onClick: () => openSaved(repositoryId, path) },
      });
      onClose();
    },
  });
  // Without a wiki, the name field and the folder picker give way to `NoWikiYet`. Its `onOpened`
  // refetches the destination, so the user can go on in the same dialog. A file's name appears as
  // the description, because only notes have a field for it.
  return (
    <FormDialog
      title={t("personalWiki.addToWiki")}
      description={isNote ? undefined : name}
      submitLabel={t(saving.isPending ? "personalWiki.addingToWiki" : "personalWiki.addToWiki")}
      submitDisabled={!destination.data || name.trim() === ""}
      busy={saving.isPending}
      error={saving.errorText}
      onSubmit={() => saving.mutate()}
      onClose={onClose}
    >
      {hasNoWiki ? (
        <NoWikiYet openRepository={openRepository} onOpened={destination.refetch} />
      ) : (
        <>
          {isNote && (
            <Field label={t("common.name")}>
              <Input autoFocus maxLength={MAX_NAME_LENGTH} value={name} onValueChange={setName} />
            </Field>
          )}
          <AsyncView query={destination} errors={ERRORS}>
            {({ repositoryName }) => (
              <WikiDirectoryPicker
                query={queryDirectories}
                repositoryId={repositoryId}
                repositoryName={repositoryName}
                locale={locale}
                value={parentPath}
                onValueChange={setParentPath}
              />
            )}
          </AsyncView>
        </>
      )}
    </FormDialog>
  );
}
