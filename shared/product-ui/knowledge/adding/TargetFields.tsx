/*
 * Lets a member choose a library, or their own documents, and a folder within it, and supplies the
 * queries behind both choices. The chosen place belongs to the caller: `TargetFields` shows
 * `value`, reports each choice through `onChange` and keeps only the search text itself. The
 * library id in `value` drives the library and folder queries, so another library brings other
 * folders. The flat folder list becomes a list of labelled paths before it is shown.
 */
import { staysPublishedIn } from "@corvane/client-sdk/knowledge/documentState.ts";
import {
  PERSONAL_LIBRARY,
  type KnowledgeDocument,
  type KnowledgeFolder,
} from "@corvane/client-sdk/knowledge/records.ts";
import Folder from "lucide-react/icons/folder";
import Library from "lucide-react/icons/library";
import UserRound from "lucide-react/icons/user-round";
import { useState } from "react";
import { Combobox } from "../../components/forms/Combobox.tsx";
import { Field } from "../../components/forms/Field.tsx";
import { decorativeIcon } from "../../components/icon.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useKnowledgeQuery } from "../context.ts";

export interface KnowledgePlaceChoice {
  readonly libraryId: string;
  /**
   * Null means that no folder is chosen. The folder field swaps it for `NO_FOLDER` and back.
   */
  readonly folderId: string | null;
}

const NO_FOLDER = "";

/** Each folder with the path that leads to it, below its parent. */
export function folderPaths(
  folders: readonly KnowledgeFolder[],
): { readonly folder: KnowledgeFolder; readonly path: readonly string[] }[] {
  // Grouping once saves a scan of the whole list for each folder, and siblings keep the order in
  // which they came.
  const children = Map.groupBy(folders, ({ parentId }) => parentId);
  // Walks depth first, so a parent comes directly before what it contains. Given A and C at the
  // top and B inside A, the paths are [A], [A, B], [C]. A folder whose parent isn't in the list is
  // never reached from null, and so is left out.
  const below = (parentId: string | null, path: readonly string[]): ReturnType<typeof folderPaths> =>
    (children.get(parentId) ?? []).flatMap((folder) => {
      const own = [...path, folder.name];
      return [{ folder, path: own }, ...below(folder.id, own)];
    });
  return below(null, []);
}

/** Nothing for a member's own documents. */
export const useKnowledgeLibrary = (libraryId: string | undefined) =>
  useKnowledgeQuery({
    key: ["libraries", "one", libraryId],
    // The fallback only satisfies the parameter's type, as `enabled` is false while there is no
    // id.
    load: ({ api }) => api.getKnowledgeLibrary(libraryId ?? ""),
    enabled: libraryId !== undefined && libraryId !== PERSONAL_LIBRARY,
  });

/** In the order of the tree. */
export const useKnowledgeFolders = (libraryId: string | undefined) =>
  useKnowledgeQuery({
    key: ["folders", libraryId],
    // Unlike the library query, this one is also enabled for `PERSONAL_LIBRARY`, so members can
    // file their own documents in folders.
    load: ({ api }) => api.listKnowledgeFolders(libraryId ?? ""),
    enabled: libraryId !== undefined,
  });

/** Libraries by name, as a place to add to is chosen. */
export const useTargetLibraries = (query = "") =>
  useKnowledgeQuery({
    key: ["libraries", "targets", query],
    load: ({ api }) => api.listKnowledgeLibraries(query, 1, 100),
    keepPrevious: true,
  });

interface TargetFieldsProps {
  readonly value: KnowledgePlaceChoice | undefined;
  readonly onChange: (place: KnowledgePlaceChoice) => void;
  /** Of the library, when nothing is chosen yet. */
  readonly error?: string | undefined;
  readonly disabled?: boolean;
  /** Whether a document may become, or stay, the member's own. */
  readonly allowsPersonal?: boolean;
  /** Offers every library that the member reads, and not their own documents. */
  readonly reading?: boolean;
  /** What goes to the chosen place. */
  readonly moved?: readonly KnowledgeDocument[];
}

/** A library to which the member may add, or their own documents, and a folder in it. */
export function TargetFields({
  value,
  onChange,
  error,
  disabled = false,
  allowsPersonal = true,
  reading = false,
  moved = [],
}: TargetFieldsProps) {
  const t = useTranslate();
  const [query, setQuery] = useState("");
  const libraries = useTargetLibraries(query);
  // Read separately, because a search may not list the chosen library. It is disabled for
  // `PERSONAL_LIBRARY`, which has its own fixed choice below.
  const selected = useKnowledgeLibrary(value?.libraryId).data;
  const folders = useKnowledgeFolders(value?.libraryId);
  const listed = libraries.data?.items.filter(({ canContribute }) => reading || canContribute) ?? [];
  // Keeps a choice for the current value whatever is searched. With A chosen, results B and C give
  // A, B, C, while results A and B stay as they are, without a duplicate.
  const all = selected && !listed.some(({ id }) => id === selected.id) ? [selected, ...listed] : listed;
  const personal = {
    value: PERSONAL_LIBRARY,
    label: t("knowledgeCenter.personalDocuments"),
    icon: decorativeIcon(UserRound, "text-muted"),
  };
  // Choosing a library resets the folder to null, since a folder id belongs to one library. The
  // draft notice needs just one moved document that comes from another library and wouldn't stay
  // published in this one.
  return (
    <div className="grid grid-cols-2 gap-x-4 max-sm:grid-cols-1">
      <Field label={t(reading ? "knowledgeCenter.library" : "knowledgeCenter.location")} error={error}>
        <Combobox
          disabled={disabled}
          value={value?.libraryId}
          loading={libraries.isFetching}
          onSearch={setQuery}
          choices={[
            ...(reading || !allowsPersonal ? [] : [personal]),
            ...all.map(({ id, name, description }) => ({
              value: id,
              label: name,
              description,
              icon: decorativeIcon(Library, "text-muted"),
            })),
          ]}
          onValueChange={(libraryId) => onChange({ libraryId, folderId: null })}
        />
      </Field>
      <Field label={t("knowledgeCenter.folder")}>
        <Combobox
          disabled={disabled || !value}
          value={value?.folderId ?? NO_FOLDER}
          choices={[
            {
              value: NO_FOLDER,
              label: t(reading ? "common.select" : "knowledgeCenter.noFolder"),
              disabled: reading,
            },
            ...folderPaths(folders.data?.items ?? []).map(({ folder, path }) => ({
              value: folder.id,
              label: path.join(" / "),
              icon: decorativeIcon(Folder, "text-muted"),
            })),
          ]}
          onValueChange={(id) => value && onChange({ ...value, folderId: id === NO_FOLDER ? null : id })}
        />
      </Field>
      {selected &&
        moved.some((each) => each.libraryId !== selected.id && !staysPublishedIn(each, selected)) && (
          <p className="col-span-full mt-1 text-sm text-muted">{t("knowledgeCenter.movedAsDraft")}</p>
        )}
    </div>
  );
}
