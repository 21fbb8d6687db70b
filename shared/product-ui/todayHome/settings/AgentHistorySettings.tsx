/*
 * Shows one switch for the consent to read agent conversations, with the names of the supported
 * providers in the section's description. The consent record is loaded and saved through
 * `useSetting`, and the switch appears inside `AsyncView`, which is given that query. Flipping it
 * passes only `enabled`; `useSetting` merges it into the full record before saving.
 */
import { TODAY_DESKTOP_AGENT_PROVIDERS } from "@corvane/client-sdk/todayHome/brief/agentSources.ts";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import { Switch } from "../../components/forms/Switch.tsx";
import { SettingsRow, SettingsSection } from "../../components/layout/Settings.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import type { TodayPreferencesSource } from "./port.ts";
import { useSetting } from "./useSetting.ts";

/**
 * Built once when the module loads, as the provider list is a constant; the names are joined as
 * they stand, without translation.
 */
const NAMES = TODAY_DESKTOP_AGENT_PROVIDERS.map(({ name }) => name).join(", ");

/** Whether the brief may read what the member has discussed with other coding agents. */
export function AgentHistorySettings({ source }: { readonly source: TodayPreferencesSource }) {
  const t = useTranslate();
  const { query, change } = useSetting({
    key: ["today", "settings", "agentHistory"],
    load: source.loadAgentConsent,
    save: source.saveAgentConsent,
    onChanged: source.onChanged,
  });
  return (
    <SettingsSection
      title={t("todayBrief.agents")}
      description={t("todayBrief.agentsHint", { names: NAMES })}
    >
      <AsyncView query={query}>
        {({ enabled }) => (
          <SettingsRow label={t("todayBrief.agentsAllow")}>
            <Switch checked={enabled} onCheckedChange={(next) => change({ enabled: next })} />
          </SettingsRow>
        )}
      </AsyncView>
    </SettingsSection>
  );
}
