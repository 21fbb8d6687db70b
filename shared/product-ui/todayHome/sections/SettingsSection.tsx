/*
 * Stacks the settings of the home page, drawing each part when the source it reads from is in the
 * home context. The order on the page is that of the elements, which is why the preferences source
 * is tested in three places. The parts share no state here.
 */
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useTodayHome } from "../context.ts";
import { AgentHistorySettings } from "../settings/AgentHistorySettings.tsx";
import { BriefTopics, EditionTimes, InformationWishes } from "../settings/BriefSettings.tsx";
import { FolderSettings } from "../settings/FolderSettings.tsx";
import { MomentSettings } from "../settings/MomentSettings.tsx";
import { NoticeSettings } from "../settings/NoticeSettings.tsx";

/** What the page shows and when it speaks up. Each part loads and fails by itself. */
export function SettingsSection() {
  const t = useTranslate();
  const {
    companionSource,
    preferencesSource,
    momentsSource,
    localFolders,
    folderConsentSource,
    partnerName,
  } = useTodayHome();
  // The notices need the preferences source alone, and their permissions are undefined without a
  // companion. The folders use the general word for the partner when its name is null or
  // undefined.
  return (
    <div className="grid w-full max-w-160 gap-7 pt-4 pb-10">
      {companionSource && <EditionTimes source={companionSource} />}
      {preferencesSource && (
        <>
          <BriefTopics source={preferencesSource} />
          <InformationWishes source={preferencesSource} />
        </>
      )}
      {momentsSource && <MomentSettings source={momentsSource} />}
      {preferencesSource && (
        <NoticeSettings source={preferencesSource} permissions={companionSource?.systemNotifications} />
      )}
      {localFolders && (
        <FolderSettings
          folders={localFolders}
          consentSource={folderConsentSource}
          name={partnerName ?? t("todayHome.partner")}
        />
      )}
      {preferencesSource && <AgentHistorySettings source={preferencesSource} />}
    </div>
  );
}
