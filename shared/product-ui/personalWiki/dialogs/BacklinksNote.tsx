/*
 * Tells how many links point to a note, for use where it is about to be renamed, and renders
 * nothing outside a wiki.
 */
import { useQuery } from "../../data/useQuery.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useOpenWiki, type OpenWiki } from "../context.ts";

function Note({ wiki, path }: { readonly wiki: OpenWiki; readonly path: string }) {
  const t = useTranslate();
  // `revision` is part of the key, so a change in the folder leads to a fresh count.
  const { data } = useQuery({
    key: ["personalWiki", wiki.repositoryId, "backlinks", path, wiki.revision],
    load: () => wiki.query({ kind: "entry", path }),
  });
  // Counts as 0 until the answer is there, which shows nothing. The comparison below matters: a
  // bare `count &&` would make React print the 0.
  const count = data?.backlinkCount ?? 0;
  return count > 0 && <p className="text-sm text-muted">{t("personalWiki.renameBacklinks", { count })}</p>;
}

/** Links name a note, and don't follow it to its new name. */
export function BacklinksNote({ path }: { readonly path: string }) {
  // `Note` is a component of its own because hooks can't be called conditionally, and its query
  // needs a wiki.
  const wiki = useOpenWiki();
  return wiki && <Note wiki={wiki} path={path} />;
}
