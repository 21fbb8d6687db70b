/*
 * Stands in where a wiki is needed and there is none, and offers a button that lets the user
 * choose a folder. The button is busy while the choice is pending.
 */
import FolderOpen from "lucide-react/icons/folder-open";
import { Button } from "../../components/buttons/Button.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { PersonalWikiEmptyState } from "../PersonalWikiEmptyState.tsx";

interface NoWikiYetProps {
  /** Lets the user choose the folder of a wiki. */
  readonly openRepository: () => Promise<unknown>;
  readonly onOpened: () => void;
}

export function NoWikiYet({ openRepository, onOpened }: NoWikiYetProps) {
  const t = useTranslate();
  // The result of `openRepository` isn't looked at: `onOpened` runs whenever the promise resolves,
  // so it has to find out for itself whether there is a wiki now.
  const opening = useMutation(openRepository, {
    errors: { fallback: "personalWiki.actionFailed" },
    onSuccess: onOpened,
  });
  return (
    <PersonalWikiEmptyState
      embedded
      icon={FolderOpen}
      message={t("personalWiki.noRepository")}
      description={t("personalWiki.noRepositoryDescription")}
    >
      <Button busy={opening.isPending} onClick={() => opening.mutate()}>
        {t("personalWiki.openFolder")}
      </Button>
    </PersonalWikiEmptyState>
  );
}
