import { useState } from "react";
import type { WorkbenchWikiDirectoryListing } from "../../../../src/shared/personalWiki/records.ts";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import { productToast } from "../../components/feedback/ProductToaster.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useQuery } from "../../data/useQuery.ts";
import { useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import type { QueryWiki } from "../types.ts";
import { WikiDirectoryPicker } from "./WikiDirectoryPicker.tsx";

export interface WikiDestination {
  readonly repositoryId: string;
  readonly parentPath: string;
}

export interface WikiSave {
  readonly loadDestination: () => Promise<WorkbenchWikiDirectoryListing>;
  readonly queryDirectories: QueryWiki;
  readonly save: (destination: WikiDestination) => Promise<{ readonly path: string }>;
}

interface SaveToWikiDialogProps extends WikiSave {
  /** Names what is saved. */
  readonly name: string;
  readonly onClose: () => void;
}

/** Asks for the folder of the open wiki that a file goes to. */
export function SaveToWikiDialog({
  name,
  loadDestination,
  queryDirectories,
  save,
  onClose,
}: SaveToWikiDialogProps) {
  const [t, locale] = [useTranslate(), useLocale()];
  const [parentPath, setParentPath] = useState("");
  const errors = {
    DESKTOP_PERSONAL_WIKI_REPOSITORY_NOT_FOUND: "personalWiki.noRepositoryDescription",
    fallback: "personalWiki.addToWikiFailed",
  } as const;
  const destination = useQuery({ key: ["personalWiki", "destination"], load: loadDestination });
  const saving = useMutation(
    async () => save({ repositoryId: destination.data?.repositoryId ?? "", parentPath }),
    {
      inlineError: true,
      errors,
      onSuccess({ path }) {
        productToast.success(t("personalWiki.addedToWiki", { path }));
        onClose();
      },
    },
  );
  return (
    <FormDialog
      title={t("personalWiki.addToWiki")}
      description={name}
      submitLabel={t(saving.isPending ? "personalWiki.addingToWiki" : "personalWiki.addToWiki")}
      submitDisabled={!destination.data}
      busy={saving.isPending}
      error={saving.errorText}
      onSubmit={() => saving.mutate()}
      onClose={onClose}
    >
      <AsyncView query={destination} errors={errors}>
        {({ repositoryId, repositoryName }) => (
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
    </FormDialog>
  );
}
