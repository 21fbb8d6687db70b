/*
 * Shows the folder choice and, while consent is still open, a row with a button to decline. The
 * consent record comes from an optional source and is read by its own query, while the folders
 * themselves arrive as a prop. Declining saves a changed copy of that record and puts the answer
 * back into the query, which makes the row disappear once the state is no longer pending.
 */
import { Button } from "../../components/buttons/Button.tsx";
import { SettingsRow, SettingsSection } from "../../components/layout/Settings.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useQuery } from "../../data/useQuery.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { FolderChoice } from "../companion/FolderMenu.tsx";
import type { TodayLocalFolders } from "../types.ts";
import type { TodayFolderConsentSource } from "./port.ts";

interface FolderSettingsProps {
  readonly folders: TodayLocalFolders;
  /**
   * Without it the query is disabled and the row for declining is not shown.
   */
  readonly consentSource: TodayFolderConsentSource | undefined;
  readonly name: string;
}

/** The folders that the companion may list. Until the member has decided, they can also decline for good. */
export function FolderSettings({ folders, consentSource, name }: FolderSettingsProps) {
  const t = useTranslate();
  const consent = useQuery({
    key: ["today", "folders", "consent", consentSource?.key],
    enabled: consentSource !== undefined,
    // The optional call is there for the type; `enabled` already holds the query back when there
    // is no source.
    load: async () => consentSource?.load(),
  });
  // Declining is stored as a decision made with nothing allowed: state "configured" and an empty
  // `kinds`. The other fields of the loaded record are passed on unchanged, so nothing is saved
  // before it has been loaded. The invalidated key is the beginning of the consent query's key.
  const decline = useMutation(
    async () => {
      if (!consentSource || !consent.data) return;
      consent.setData(await consentSource.save({ ...consent.data, state: "configured", kinds: [] }));
    },
    { invalidates: [["today", "folders"]] },
  );
  // Both conditions must hold: as soon as one folder is listed the offer to decline is hidden,
  // even if the state is still "pending".
  const isUndecided = consent.data?.state === "pending" && folders.entries.length === 0;
  return (
    <SettingsSection title={t("todayHome.folders", { name })} description={t("todayHome.folders.hint")}>
      <div className="px-4 py-2">
        <FolderChoice folders={folders} />
      </div>
      {isUndecided && (
        <SettingsRow
          label={t("todayHome.settings.folderUndecided")}
          description={t("todayHome.settings.folderUndecidedHint")}
        >
          <Button busy={decline.isPending} onClick={() => decline.mutate()}>
            {t("todayHome.settings.folderDecline")}
          </Button>
        </SettingsRow>
      )}
    </SettingsSection>
  );
}
