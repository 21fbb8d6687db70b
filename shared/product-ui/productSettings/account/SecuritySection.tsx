/*
 * Offers to disable or delete the account, each in a row that asks for a typed confirmation. Both
 * rows expect the same text and are disabled together while the parent is busy; the parent
 * supplies the two actions.
 */
import { SettingsSection } from "../../components/layout/Settings.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { ProductSettingsDangerRow } from "../ProductSettingsDangerRow.tsx";

/** Typed in place of an empty name, which would confirm by itself. */
const NAMELESS_CONFIRMATION = "CONFIRM";

interface SecuritySectionProps {
  readonly displayName: string;
  readonly busy: boolean;
  /**
   * Handed on to the row without being awaited or caught here, so what follows from a failure is
   * up to the row.
   */
  readonly onDisable: () => Promise<unknown>;
  readonly onDelete: () => Promise<unknown>;
}

export function SecuritySection({ displayName, busy, onDisable, onDelete }: SecuritySectionProps) {
  const t = useTranslate();
  // An empty string has to fall back too, which the ?? operator wouldn't do: "Ann" stays "Ann", ""
  // becomes "CONFIRM". Label and expected value both take this name, so the prompt asks for
  // exactly what is compared.
  const name = displayName || NAMELESS_CONFIRMATION;
  return (
    <SettingsSection
      title={t("desktop.settings.security")}
      description={t("desktop.settings.securityDescription")}
    >
      <ProductSettingsDangerRow
        title={t("desktop.settings.disableAccount")}
        description={t("desktop.settings.disableAccountHint")}
        warning={t("desktop.settings.disableAccountHint")}
        confirmation={{ label: t("desktop.settings.disableConfirmName", { name }), value: name }}
        disabled={busy}
        onConfirm={onDisable}
      />
      <ProductSettingsDangerRow
        title={t("desktop.settings.deleteAccount")}
        action={t("desktop.settings.deletePermanently")}
        description={t("desktop.settings.deleteAccountHint")}
        warning={t("desktop.settings.deleteAccountHint")}
        confirmation={{ label: t("desktop.settings.deleteConfirmName", { name }), value: name }}
        disabled={busy}
        onConfirm={onDelete}
      />
    </SettingsSection>
  );
}
