/*
 * Draws the menu that names the current wiki folder and offers the others, along with opening,
 * creating and removing one. It keeps no state: the snapshot decides what is shown, and each
 * choice goes to a callback, after which a new snapshot has to bring the change.
 */
import ChevronsUpDown from "lucide-react/icons/chevrons-up-down";
import FolderOpen from "lucide-react/icons/folder-open";
import FolderPlus from "lucide-react/icons/folder-plus";
import X from "lucide-react/icons/x";
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from "../../components/overlays/DropdownMenu.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import type { PersonalWikiLocalSnapshot, PersonalWikiRepository } from "../types.ts";

interface RepositoryMenuProps {
  readonly snapshot: PersonalWikiLocalSnapshot;
  readonly onSelect: (repositoryId: string) => void;
  readonly onOpen: () => void;
  readonly onCreate: () => void;
  /**
   * Gets the repository that the trigger names, so another folder has to be selected before it can
   * be removed here.
   */
  readonly onRemove: (repository: PersonalWikiRepository) => void;
}

/** Switches between the folders that the user has opened as wikis. */
export function RepositoryMenu({ snapshot, onSelect, onOpen, onCreate, onRemove }: RepositoryMenuProps) {
  const t = useTranslate();
  // The active id may match none of the repositories. The first one then lends its name to the
  // trigger and to the removal item, but the radio group still goes by the id and marks none.
  const { repositories, activeRepositoryId } = snapshot;
  // A folder that may no longer be read is active by its place.
  const shown = repositories.find(({ id }) => id === activeRepositoryId) ?? repositories[0];
  // With no repositories at all, the trigger falls back to the general title, and the separator
  // and the removal item are left out. Opening and creating a folder stay, as they are the way out
  // of that state.
  return (
    <DropdownMenu>
      <DropdownMenuTrigger
        variant="text"
        icon={FolderOpen}
        title={shown?.path}
        className="min-w-0 shrink justify-start px-2 font-semibold"
      >
        <span className="truncate">{shown?.name ?? t("personalWiki.title")}</span>
        <ChevronsUpDown aria-hidden="true" className="size-3.5 shrink-0 text-muted" />
      </DropdownMenuTrigger>
      <DropdownMenuContent align="start" className="max-w-80">
        <DropdownMenuRadioGroup value={activeRepositoryId ?? ""} onValueChange={onSelect}>
          {repositories.map(({ id, name, path }) => (
            <DropdownMenuRadioItem key={id} value={id} title={path}>
              <span className="truncate">{name}</span>
            </DropdownMenuRadioItem>
          ))}
        </DropdownMenuRadioGroup>
        {repositories.length > 0 && <DropdownMenuSeparator />}
        <DropdownMenuItem icon={FolderOpen} onSelect={onOpen}>
          {t("personalWiki.openFolder")}
        </DropdownMenuItem>
        <DropdownMenuItem icon={FolderPlus} onSelect={onCreate}>
          {t("personalWiki.createRepository")}
        </DropdownMenuItem>
        {shown && (
          <DropdownMenuItem icon={X} onSelect={() => onRemove(shown)}>
            <span className="truncate">{t("personalWiki.removeRepository", { name: shown.name })}</span>
          </DropdownMenuItem>
        )}
      </DropdownMenuContent>
    </DropdownMenu>
  );
}
