import type { DesensitizationStrategy, DesensitizationType, DesensitizationTypeSetting } from "./policy.ts";

export const governanceOperations = [
  "configuration",
  "tenant",
  "context",
  "sessionStates",
  "saveContext",
  "common",
  "resolve",
  "assist",
  "test",
  "hierarchy",
  "export",
] as const;

export interface GovernanceRequest {
  readonly operation: (typeof governanceOperations)[number];
  readonly [field: string]: unknown;
}

export interface DesensitizationPreference {
  readonly protocolVersion: 2;
  readonly enabled: boolean;
  /** Nothing but the rules: the engine's own types are off. */
  readonly rulesOnly?: boolean;
  readonly strategy: DesensitizationStrategy;
  readonly types: Readonly<Partial<Record<DesensitizationType, DesensitizationTypeSetting>>>;
  /** Text in pictures is read unless this is false. */
  readonly ocrEnabled?: boolean;
  readonly version: number;
}

/** The result of the "configuration" operation. */
export interface DesensitizationConfiguration {
  readonly tenant: {
    readonly enabled: boolean;
    /** Changes whenever redaction is switched off and on again. */
    readonly epoch: number;
    readonly strategy: DesensitizationStrategy;
    /** Members can't switch off a type that the workspace redacts. */
    readonly types: DesensitizationPreference["types"];
    readonly ocrEnabled: boolean;
    readonly version: number;
  };
  readonly counts: { readonly personal: number; readonly platform: number; readonly tenant: number };
}

/** The result of the "resolve" operation: the policy in force for one session, draft or task. */
export interface DesensitizationResolvedContext {
  readonly preference: DesensitizationPreference;
  readonly personalRules: boolean;
  readonly tenantEpoch: number;
}
