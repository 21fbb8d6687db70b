/*
 * Lists the notes that still have a draft but no entry in the wiki, so that their text can be
 * reached. The draft keys under this account scope and repository give the paths, a query for each
 * path tells whether the entry exists, and a click hands the path to the caller. Nothing is drawn
 * when no such note is left.
 */
import FileX from "lucide-react/icons/file-x";
import { useId } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { useDraftKeys } from "../../data/drafts.ts";
import { useQuery } from "../../data/useQuery.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import type { OpenWiki } from "../context.ts";
import { wikiPathTitle } from "../entries.ts";
import { noteDraftsKey } from "../notes/useNoteSessions.ts";

interface LostNotesProps {
  readonly wiki: OpenWiki;
  readonly draftScope: string;
  readonly onOpen: (path: string) => void;
}

/** Notes that another program has moved or deleted before their text was saved. The tree lists them no more. */
export function LostNotes({ wiki, draftScope, onOpen }: LostNotesProps) {
  const t = useTranslate();
  const heading = useId();
  const prefix = noteDraftsKey(draftScope, wiki.repositoryId);
  const drafts = useDraftKeys(prefix);
  const lost = useQuery({
    key: ["personalWiki", wiki.repositoryId, "lost", drafts, wiki.revision],
    keepPrevious: true,
    enabled: drafts.length > 0,
    // Each draft yields an empty list if its entry exists and its path if not. With a.md present
    // and b.md gone, [[], ["b.md"]] flattens to ["b.md"].
    async load() {
      const found = await Promise.all(
        drafts.map(async (key) => {
          const path = key.slice(prefix.length);
          return (await wiki.query({ kind: "entry", path })).entries.length > 0 ? [] : [path];
        }),
      );
      return found.flat();
    },
  });
  // The answer may belong to an earlier set of drafts, so a path whose draft has gone since is
  // dropped without waiting for the next query.
  const paths = (lost.data ?? []).filter((path) => drafts.includes(prefix + path));
  if (paths.length === 0) return null;
  return (
    <section aria-labelledby={heading} className="max-h-40 shrink-0 overflow-y-auto border-t border-line p-2">
      <h2 id={heading} className="px-2 py-1 text-sm text-muted">
        {t("personalWiki.lostNotes")}
      </h2>
      {paths.map((path) => (
        <Button
          key={path}
          size="compact"
          tone="ghost"
          icon={FileX}
          title={path}
          className="w-full justify-start"
          onClick={() => onOpen(path)}
        >
          <span className="truncate">{wikiPathTitle(path)}</span>
        </Button>
      ))}
    </section>
  );
}
