/*
 * Lets a member pick one personal assistant in a settings row, or shows a different description
 * and no picker while they aren't allowed one. The parent owns the choice: it comes in as one
 * assistant or null, goes to the picker as a list of at most one, and each pick or clearing goes
 * back through onChange.
 */
import { ActorPicker } from "../../actors/ActorPicker.tsx";
import type { ActorSource } from "../../actors/selection.ts";
import { SettingsRow } from "../../components/layout/Settings.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";

const TYPE = "DIGITAL_EMPLOYEE";

export interface AssistantChoice {
  readonly id: string;
  readonly name: string;
  /**
   * An explicit false shows the error, and only while the row is enabled. A fresh pick is reported
   * as true, so it clears the error once the parent passes it back.
   */
  readonly available: boolean;
}

interface PersonalAssistantRowProps {
  /** An administrator has allowed the member one. */
  readonly enabled: boolean;
  readonly assistant: AssistantChoice | null;
  readonly actors: ActorSource;
  readonly busy: boolean;
  readonly onChange: (assistant: AssistantChoice | null) => void;
}

export function PersonalAssistantRow({
  enabled,
  assistant,
  actors,
  busy,
  onChange,
}: PersonalAssistantRowProps) {
  const t = useTranslate();
  const label = t("settings.profile.personalAssistant");
  return (
    <SettingsRow
      label={label}
      description={t(
        enabled ? "settings.profile.personalAssistantHint" : "settings.profile.personalAssistantDisabled",
      )}
      error={
        enabled && assistant?.available === false ? t("settings.profile.personalAssistantInvalid") : undefined
      }
    >
      {enabled && (
        <ActorPicker
          {...actors}
          label={label}
          categories={[TYPE]}
          clearLabel={t("settings.profile.notSet")}
          disabled={busy}
          selected={assistant ? [{ type: TYPE, id: assistant.id, name: assistant.name }] : []}
          onChange={([picked]) =>
            onChange(picked ? { id: picked.id, name: picked.name, available: true } : null)
          }
        />
      )}
    </SettingsRow>
  );
}
