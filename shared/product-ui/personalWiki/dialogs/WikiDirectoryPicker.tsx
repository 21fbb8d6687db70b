/*
 * Offers the folders of one wiki in a combobox and reports the chosen path to its parent. What is
 * typed becomes a query to the wiki, and the answer is merged with the top folder and the current
 * choice.
 */
import type { Locale } from "@corvane/localization";
import { useState } from "react";
import { Combobox } from "../../components/forms/Combobox.tsx";
import { Field } from "../../components/forms/Field.tsx";
import { useQuery } from "../../data/useQuery.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import type { QueryWiki } from "../types.ts";

interface WikiDirectoryPickerProps {
  readonly query: QueryWiki;
  readonly repositoryId: string;
  readonly repositoryName: string;
  readonly locale: Locale;
  /** "" is the wiki's top folder. */
  readonly value: string;
  readonly onValueChange: (path: string) => void;
}

/** Where in a wiki something is saved; finds folders by name, however many there are. */
export function WikiDirectoryPicker({
  query,
  repositoryId,
  repositoryName,
  locale,
  value,
  onValueChange,
}: WikiDirectoryPickerProps) {
  const t = useTranslate();
  const [search, setSearch] = useState("");
  const text = search.trim();
  // The trimmed text is part of the key, so "plan" and "plan " share one result. `keepPrevious`
  // leaves the last folders in the list while the next search runs.
  const folders = useQuery({
    key: ["personalWiki", repositoryId, "folders", text],
    keepPrevious: true,
    load: async () => {
      // Asks for one page of at most 100 folders; in a larger wiki, the rest are reached by typing
      // a narrower search.
      const found = await query(repositoryId, {
        kind: "entries",
        directoriesOnly: true,
        search: text,
        pageSize: 100,
        locale,
      });
      return found.entries.map(({ path }) => path);
    },
  });
  const root = t("personalWiki.repositoryRoot", { name: repositoryName });
  // The current choice is added so that it keeps its label when the search doesn't find it, and
  // the set drops repeats. With "Projects" chosen and "Archive" and "Projects" found, the order is
  // "", "Projects", "Archive".
  const paths = new Set(["", value, ...(folders.data ?? [])]);
  // Only the label is spaced out, as in "Projects / Plans"; the value stays the real path
  // "Projects/Plans".
  return (
    <Field label={t("personalWiki.saveLocation")}>
      <Combobox
        value={value}
        onValueChange={onValueChange}
        onSearch={setSearch}
        loading={folders.isFetching}
        choices={[...paths].map((path) => ({
          value: path,
          label: path === "" ? root : path.replaceAll("/", " / "),
        }))}
      />
    </Field>
  );
}
