/*
 * Shows the folders the personal assistant learns from and saves a change to them. The list comes
 * in through the preferences prop; a save sends only that one field and hands the stored result to
 * onSaved, so the parent keeps the data and this component holds no copy.
 */
import { SettingsSection } from "@corvane/product-ui/components/layout/Settings.tsx";
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import { LearningFoldersRow } from "@corvane/product-ui/knowledge/adding/LearningFoldersRow.tsx";
import type { PersonalPreferences } from "../../../shared/productSettings/personalPreferences.ts";
import { useBridge, useWorkspace } from "../../data/pageContext.ts";
import { KnowledgeCenterProvider } from "../../knowledge/KnowledgeCenterProvider.tsx";
import { changePersonalPreferences } from "../personalPreferences.ts";

interface AssistantLearningProps {
  readonly preferences: PersonalPreferences;
  /**
   * Receives the complete preferences as stored, not just the folders, so the owner can replace
   * its record with them. It is not called when the save rejects.
   */
  readonly onSaved: (preferences: PersonalPreferences) => void;
}

export function AssistantLearning({ preferences, onSaved }: AssistantLearningProps) {
  const t = useTranslate();
  const { productSettings } = useBridge();
  const { id } = useWorkspace();
  return (
    <KnowledgeCenterProvider>
      <SettingsSection title={t("settings.profile.personalAssistant")}>
        <LearningFoldersRow
          folders={preferences.assistantLearningDirectories}
          save={async (assistantLearningDirectories) =>
            onSaved(await changePersonalPreferences(productSettings, id, { assistantLearningDirectories }))
          }
        />
      </SettingsSection>
    </KnowledgeCenterProvider>
  );
}
