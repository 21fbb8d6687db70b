/*
 * Lets the member switch, folder by folder, what the companion may list. The host's
 * TodayLocalFolders holds the granted entries, the one kind that is being changed and the
 * callbacks; nothing is kept in state here. The menu takes it from the page's context and hands it
 * to the list, which can also stand elsewhere because it gets everything as a prop.
 */
import { HOME_FOLDER_KINDS } from "@corvane/client-sdk/homeFolders/consent.ts";
import Folder from "lucide-react/icons/folder";
import { Button } from "../../components/buttons/Button.tsx";
import { Alert } from "../../components/feedback/Alert.tsx";
import { Switch } from "../../components/forms/Switch.tsx";
import { Popover, PopoverContent, PopoverTrigger } from "../../components/overlays/Popover.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useTodayHome } from "../context.ts";
import type { TodayLocalFolders } from "../types.ts";

/** Which of the member's folders the companion may list. */
export function FolderChoice({ folders }: { readonly folders: TodayLocalFolders }) {
  const t = useTranslate();
  // An error doesn't replace the list: the warning with its retry button stands above the
  // switches, which go on showing the entries at hand.
  const { entries, loading, error, busyKind, onRetry, onGrant, onRevoke } = folders;
  return (
    <>
      {error && (
        <Alert
          tone="warning"
          className="mb-2"
          action={
            <Button size="compact" busy={loading} onClick={onRetry}>
              {t("common.retry")}
            </Button>
          }
        >
          {t("todayHome.folders.loadFailed")}
        </Alert>
      )}
      <ul>
        {HOME_FOLDER_KINDS.map((kind) => {
          // A kind counts as granted when it has an entry, even if that entry has no path to show.
          const entry = entries.find((each) => each.kind === kind);
          // While a kind is busy, its switch already shows where it is going: on if there is no
          // entry yet, off if there still is one. All switches are disabled meanwhile, because
          // busyKind can name only one change at a time.
          return (
            <li key={kind}>
              <label className="flex min-h-10 items-center gap-3">
                <span className="min-w-0 grow">
                  {t(`todayHome.folders.${kind}`)}
                  {entry?.path !== undefined && (
                    <span title={entry.path} className="block truncate text-xs text-muted">
                      {entry.path}
                    </span>
                  )}
                </span>
                <Switch
                  checked={busyKind === kind ? !entry : entry !== undefined}
                  disabled={busyKind !== undefined}
                  onCheckedChange={(on) => (on ? onGrant : onRevoke)(kind)}
                />
              </label>
            </li>
          );
        })}
      </ul>
    </>
  );
}

/** In the companion's composer. */
export function FolderMenu() {
  const t = useTranslate();
  const { localFolders, partnerName = t("todayHome.partner") } = useTodayHome();
  // A host that offers no local folders gets no button at all, rather than an empty popover.
  if (!localFolders) return undefined;
  return (
    <Popover>
      <PopoverTrigger>
        <Button
          tone="ghost"
          icon={Folder}
          count={localFolders.entries.length}
          aria-label={t("todayHome.folders.button")}
          className="px-2 text-muted"
        />
      </PopoverTrigger>
      <PopoverContent side="top" aria-label={t("todayHome.folders", { name: partnerName })}>
        <p className="font-medium">{t("todayHome.folders", { name: partnerName })}</p>
        <p className="mb-2 text-sm text-muted">{t("todayHome.folders.hint")}</p>
        <FolderChoice folders={localFolders} />
      </PopoverContent>
    </Popover>
  );
}
