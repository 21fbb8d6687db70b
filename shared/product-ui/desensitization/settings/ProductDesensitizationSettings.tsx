/*
 * Shows a member the redaction engine, their own methods and rules, a trial and a list of what
 * redaction doesn't cover. One status query supplies both the member's preference and the
 * workspace's configuration, and the workspace's switch decides which sections appear. Changes of
 * methods are saved to the member's preference, with the workspace's settings passed along only as
 * the limits for them.
 */
import { askGovernance } from "@corvane/client-sdk/desensitization/governanceCalls.ts";
import type { DesensitizationStatus } from "@corvane/client-sdk/desensitization/status.ts";
import ShieldOff from "lucide-react/icons/shield-off";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { Section } from "../../components/layout/Section.tsx";
import type { AsyncState } from "../../data/useQuery.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { ProductSettingsPanel, SettingsLoadState } from "../../productSettings/ProductSettingsPanel.tsx";
import type { DesensitizationApi } from "./api.ts";
import { EngineSection } from "./EngineSection.tsx";
import { MethodsSection } from "./MethodsSection.tsx";
import { RulesSection } from "./RulesSection.tsx";
import { TrialSection } from "./TrialSection.tsx";

/**
 * Each entry is the last part of a translation key, and the order is the order of the list. The
 * const assertion keeps the literal types, so that the composed keys can be checked; a new entry
 * needs its text under desensitization.coverage.
 */
const uncovered = ["messages", "folders", "results", "previews", "places", "media"] as const;

function CoverageSection() {
  const t = useTranslate();
  return (
    <Section title={t("desensitization.coverage.title")}>
      <ul className="list-disc space-y-1 pl-5 text-muted">
        {uncovered.map((each) => (
          <li key={each}>{t(`desensitization.coverage.${each}`)}</li>
        ))}
      </ul>
    </Section>
  );
}

/** A member's: the engine of this computer, and the member's own methods and rules. */
export function ProductDesensitizationSettings({
  api,
  status,
}: {
  readonly api: DesensitizationApi;
  readonly status: AsyncState<DesensitizationStatus>;
}) {
  const t = useTranslate();
  return (
    <ProductSettingsPanel
      title={t("settings.desensitization")}
      description={t("desensitization.settings.description")}
    >
      <SettingsLoadState query={status}>
        {(current) => {
          const { preference, configuration } = current;
          // With redaction off for the workspace, methods, rules and trial are left out. The
          // engine's section stays if the status reports an engine version, so the member can
          // still reach the engine that is there.
          if (!configuration.tenant.enabled) {
            return (
              <>
                <EmptyState icon={ShieldOff} title={t("desensitization.settings.off")} className="grow-0" />
                {current.engineVersion !== undefined && <EngineSection api={api} status={current} />}
              </>
            );
          }
          // The preference is what gets edited, and its version is the one sent back as
          // expectedVersion. The tenant settings go in as required, which removes "off" from the
          // types the workspace redacts and locks the image switch where the workspace has it on.
          return (
            <>
              <EngineSection api={api} status={current} />
              <MethodsSection
                api={api}
                description={t("desensitization.methods.memberHint")}
                settings={preference}
                required={configuration.tenant}
                onChange={(change, expectedVersion) =>
                  askGovernance(api.governance, "common", { ...change, expectedVersion })
                }
              />
              <RulesSection api={api} scope="personal" />
              <TrialSection api={api} />
              <CoverageSection />
            </>
          );
        }}
      </SettingsLoadState>
    </ProductSettingsPanel>
  );
}
