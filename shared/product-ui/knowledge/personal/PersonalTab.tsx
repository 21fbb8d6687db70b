/*
 * Shows the member's own documents in the shared browser, with adding and arranging folders
 * switched on without any check.
 */
import { PERSONAL_LIBRARY } from "@corvane/client-sdk/knowledge/records.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { DocumentBrowser } from "../libraries/DocumentBrowser.tsx";

export function PersonalTab() {
  const t = useTranslate();
  return (
    <DocumentBrowser
      canContribute
      canArrange
      libraryId={PERSONAL_LIBRARY}
      name={t("knowledgeCenter.tab.personal")}
    />
  );
}
