import { desensitizationOperations } from "@corvane/client-sdk/controlPlane/operations/desensitization.ts";
import type {
  DesensitizationConfiguration,
  DesensitizationPreference,
  DesensitizationResolvedContext,
} from "@corvane/client-sdk/desensitization/governance.ts";
import { ApiError, controlPlaneModule } from "../module.ts";

const preference: DesensitizationPreference = {
  protocolVersion: 2,
  enabled: false,
  rulesOnly: false,
  strategy: "mask",
  types: {},
  version: 0,
};

const configuration: DesensitizationConfiguration = {
  tenant: { enabled: false, epoch: 0, strategy: preference.strategy, version: preference.version },
  counts: { personal: 0, platform: 0, tenant: 0 },
};

const resolved: DesensitizationResolvedContext = { preference, personalRules: false, tenantEpoch: 0 };

function disabled(): never {
  throw new ApiError(409, "DESENSITIZATION_TENANT_DISABLED");
}

/** File redaction is disabled for every tenant, and cannot be switched on. */
export const desensitization = controlPlaneModule({
  name: "desensitization",
  operations: desensitizationOperations,
  handlers: () => ({
    getDesensitizationPreferenceV1: () => preference,
    desensitizationGovernanceV1: (_caller, _workspaceId, { operation }) => {
      if (operation === "configuration") return configuration;
      if (operation === "resolve") return resolved;
      return disabled();
    },
    updateDesensitizationPreferenceV1: disabled,
    listDesensitizationRulesV1: disabled,
    mutateDesensitizationRulesV1: disabled,
    getDesensitizationRuleVersionsV1: disabled,
    synchronizeDesensitizationRulesV1: disabled,
    renewDesensitizationRuleLeaseV1: disabled,
  }),
});
