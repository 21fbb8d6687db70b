/*
 * Two linked selects for the library and the folder of a document. The parent component owns the
 * place: each choice goes out through `onChange` as a whole new `Place`, and choosing another
 * library resets the folder to null, since a folder belongs to one library. The folder query is
 * keyed by the library, so it follows that choice.
 */
import { PERSONAL_LIBRARY, type KnowledgeFolder } from "@corvane/client-sdk/knowledge/records.ts";
import { Field } from "../../components/forms/Field.tsx";
import { Select } from "../../components/forms/Select.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useKnowledgeQuery } from "../context.ts";

export interface Place {
  /** `PERSONAL_LIBRARY` for the member's own documents. */
  readonly libraryId: string;
  /**
   * Null means no folder; the select shows it as the empty value and turns that back into null.
   */
  readonly folderId: string | null;
}

const MAX_LIBRARIES = 100;

/** Each folder below its parent, by its whole path. */
export function folderPaths(folders: readonly KnowledgeFolder[]): { id: string; path: string }[] {
  // Grouping keeps the order of the input, so siblings are listed in the order in which they came.
  const childrenOf = Map.groupBy(folders, ({ parentId }) => parentId);
  // Walks depth first: "Contracts" with a child "2024" gives "Contracts", then "Contracts / 2024".
  // Starting at null, it leaves out a folder whose parent is not in the list.
  const list = (parentId: string | null, above: string): { id: string; path: string }[] =>
    (childrenOf.get(parentId) ?? []).flatMap(({ id, name }) => [
      { id, path: above + name },
      ...list(id, `${above}${name} / `),
    ]);
  return list(null, "");
}

interface PlaceFieldsProps {
  readonly place: Place;
  readonly onChange: (place: Place) => void;
  /** Whether a document may become, or stay, the member's own. */
  readonly allowsPersonal?: boolean;
  readonly disabled?: boolean;
}

/** Where a document is kept: a library to which the member may add, and a folder in it. */
export function PlaceFields({
  place: { libraryId, folderId },
  onChange,
  allowsPersonal = true,
  disabled = false,
}: PlaceFieldsProps) {
  const t = useTranslate();
  const libraries = useKnowledgeQuery({
    key: ["libraries", "targets"],
    load: ({ api }) => api.listKnowledgeLibraries(undefined, 1, MAX_LIBRARIES),
  });
  const folders = useKnowledgeQuery({
    key: ["folders", libraryId],
    load: ({ api }) => api.listKnowledgeFolders(libraryId),
  });
  // The current library stays a choice even when the member may not add to it; otherwise the
  // select would have no entry for its value.
  const targets = (libraries.data?.items ?? []).filter(
    ({ id, canContribute }) => canContribute || id === libraryId,
  );
  return (
    <div className="grid grid-cols-2 gap-x-4">
      <Field label={t("knowledgeCenter.library")}>
        <Select
          disabled={disabled}
          value={libraryId}
          onValueChange={(next) => onChange({ libraryId: next, folderId: null })}
          choices={[
            ...(allowsPersonal
              ? [{ value: PERSONAL_LIBRARY, label: t("knowledgeCenter.personalDocuments") }]
              : []),
            ...targets.map(({ id, name }) => ({ value: id, label: name })),
          ]}
        />
      </Field>
      <Field label={t("knowledgeCenter.folder")}>
        <Select
          disabled={disabled}
          value={folderId ?? ""}
          onValueChange={(next) => onChange({ libraryId, folderId: next === "" ? null : next })}
          choices={[
            { value: "", label: t("knowledgeCenter.noFolder") },
            ...folderPaths(folders.data?.items ?? []).map(({ id, path }) => ({ value: id, label: path })),
          ]}
        />
      </Field>
    </div>
  );
}
