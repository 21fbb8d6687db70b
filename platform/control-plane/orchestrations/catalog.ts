/*
 * Lists the orchestration components in the caller's language together with the workspace's policy
 * for each, and lets such a policy be set or taken away. The components come from the shared
 * registry and the table stores only deviations, so a component without a row counts as AVAILABLE.
 * Setting a policy writes the row, the policy change and the audit entry in one transaction.
 */
import { changedValues } from "@corvane/client-sdk/governance/auditChanges.ts";
import { orchestrationComponents } from "@corvane/client-sdk/orchestrations/components/registry.ts";
import {
  componentDescriptionKey,
  componentNameKey,
} from "@corvane/client-sdk/orchestrations/components/texts.ts";
import type {
  ComponentAvailability,
  OrchestrationComponentCatalog,
} from "@corvane/client-sdk/orchestrations/productRecords.ts";
import { isOneOf, present } from "@corvane/client-sdk/validation/values.ts";
import { supportedLocales } from "@corvane/localization/locales.ts";
import { createTranslator } from "@corvane/localization/translator.ts";
import { recordAudit } from "../governance/services.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import { recordPolicyChange } from "./governance/policy.ts";
import { componentPolicyTable } from "./store.ts";

export function componentCatalog(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  locale: string,
): OrchestrationComponentCatalog {
  // A locale that isn't supported falls back to the caller's own.
  const translate = createTranslator(isOneOf(locale, supportedLocales) ? locale : caller.locale);
  // Policies are stored under the component's key as their id, which lets one read serve all
  // components.
  const policies = new Map(componentPolicyTable.list(plane, caller).map((policy) => [policy.id, policy]));
  return orchestrationComponents.map((component) => {
    const policy = policies.get(component.key);
    return present({
      key: component.key,
      category: component.category,
      glyph: component.glyph,
      name: translate(componentNameKey(component)),
      description: translate(componentDescriptionKey(component)),
      availability: policy?.availability ?? "AVAILABLE",
      reason: policy?.reason || undefined,
    });
  });
}

/** Without an availability the component is as it comes again. */
export function setComponentPolicy(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  key: string,
  policy?: { readonly availability: ComponentAvailability; readonly reason: string },
): void {
  // Only keys from the registry are accepted, so no policy is stored for a component that doesn't
  // exist.
  if (!orchestrationComponents.some((component) => component.key === key))
    throw new ApiError(404, "ORCHESTRATION_COMPONENT_NOT_FOUND");
  plane.transaction(() => {
    const write = { id: key, tag: null, eventType: "OrchestrationComponentPolicyChanged" };
    const stored = componentPolicyTable.find(plane, caller, key);
    // Taking away a policy that isn't there changes nothing and leaves no audit entry.
    if (!policy && !stored) return;
    const fields = policy && { ...policy, updatedBy: caller.actorId };
    if (!fields) componentPolicyTable.remove(plane, caller, write);
    else if (stored) componentPolicyTable.update(plane, caller, write, fields);
    else componentPolicyTable.create(plane, caller, write.eventType, fields, key);
    // A missing row and an explicit AVAILABLE compare as equal on both sides.
    const before = stored?.availability ?? "AVAILABLE";
    const after = policy?.availability ?? "AVAILABLE";
    // Changing only the reason, or storing AVAILABLE where there was no row, records no policy
    // change. The audit entry below is still written, as the row did change.
    if (before !== after)
      recordPolicyChange(plane, caller, [{ field: key, category: "TOOLS", before, after }]);
    recordAudit(plane, caller, {
      action: "orchestration.component-policy-changed",
      targetType: "orchestration-component",
      targetId: key,
      changes: changedValues({ availability: before }, { availability: after }),
    });
  });
}
