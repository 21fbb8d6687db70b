/*
 * Lets an administrator turn redaction on or off for the workspace and, while it is on, edit the
 * workspace's methods and rules and try them out. The loaded configuration supplies the tenant
 * settings, and both the switch and the methods write them back through one save function, each
 * passing the tenant version it was rendered with. Turning the switch off hides the sections
 * beneath it.
 */
import { askGovernance, type GovernanceFields } from "@corvane/client-sdk/desensitization/governanceCalls.ts";
import type { DesensitizationConfiguration } from "@corvane/client-sdk/desensitization/governance.ts";
import { Switch } from "../../components/forms/Switch.tsx";
import { SettingsRow, SettingsSection } from "../../components/layout/Settings.tsx";
import { useConfirm } from "../../components/overlays/useConfirm.tsx";
import { useMutation } from "../../data/useMutation.ts";
import type { AsyncState } from "../../data/useQuery.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { ProductSettingsPanel, SettingsLoadState } from "../../productSettings/ProductSettingsPanel.tsx";
import type { DesensitizationApi } from "./api.ts";
import { redactionErrors } from "./errors.ts";
import { MethodsSection } from "./MethodsSection.tsx";
import { RulesSection } from "./RulesSection.tsx";
import { TrialSection } from "./TrialSection.tsx";

function WorkspaceSwitch({
  tenant,
  save,
}: {
  readonly tenant: DesensitizationConfiguration["tenant"];
  readonly save: (fields: GovernanceFields<"tenant">) => Promise<unknown>;
}) {
  const t = useTranslate();
  const confirm = useConfirm();
  // Invalidates under the bare "desensitization" key, wider than a change of methods does, because
  // the switch decides whether methods and rules are shown at all.
  const change = useMutation((enabled: boolean) => save({ enabled, expectedVersion: tenant.version }), {
    errors: redactionErrors,
    invalidates: [["desensitization"]],
  });
  // Turning on is saved at once; turning off waits for the confirmation. If that is declined
  // nothing is mutated, so the switch stays at the stored value.
  async function ask(enabled: boolean) {
    const question = {
      title: t("desensitization.admin.switchOffTitle"),
      description: t("desensitization.admin.switchOffHint"),
      confirmLabel: t("desensitization.admin.switchOff"),
      dangerous: true,
    };
    if (enabled || (await confirm(question))) change.mutate(enabled);
  }
  // The pending value comes first, so the switch shows the new position while it is being saved
  // and returns to tenant.enabled if the save fails. It can't be changed again until then.
  return (
    <SettingsSection title={t("settings.group.workspace")}>
      <SettingsRow
        label={t("desensitization.admin.switch")}
        description={t("desensitization.admin.switchHint")}
      >
        <Switch
          checked={change.pendingInputs[0] ?? tenant.enabled}
          disabled={change.isPending}
          onCheckedChange={(enabled) => void ask(enabled)}
        />
      </SettingsRow>
    </SettingsSection>
  );
}

/** An administrator's: the workspace's switch, methods and rules. */
export function ProductDesensitizationAdmin({
  api,
  configuration,
}: {
  readonly api: DesensitizationApi;
  readonly configuration: AsyncState<DesensitizationConfiguration>;
}) {
  const t = useTranslate();
  // Shared by the switch and the methods because both write the same versioned "tenant" settings.
  // The fields must carry expectedVersion; it isn't added here.
  const save = (fields: GovernanceFields<"tenant">) => askGovernance(api.governance, "tenant", fields);
  // MethodsSection gets no required here: nothing stands above the workspace's settings, so each
  // type can be set to "off".
  return (
    <ProductSettingsPanel
      title={t("settings.desensitizationAdmin")}
      description={t("desensitization.admin.description")}
    >
      <SettingsLoadState query={configuration}>
        {({ tenant }) => (
          <>
            <WorkspaceSwitch tenant={tenant} save={save} />
            {tenant.enabled && (
              <>
                <MethodsSection
                  api={api}
                  description={t("desensitization.methods.adminHint")}
                  settings={tenant}
                  onChange={(change, expectedVersion) => save({ ...change, expectedVersion })}
                />
                <RulesSection api={api} scope="tenant" />
                <TrialSection api={api} />
              </>
            )}
          </>
        )}
      </SettingsLoadState>
    </ProductSettingsPanel>
  );
}
