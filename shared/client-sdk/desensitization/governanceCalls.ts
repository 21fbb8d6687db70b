import type * as z from "zod/mini";
import type {
  DesensitizationConfiguration,
  DesensitizationPreference,
  DesensitizationResolvedContext,
  GovernanceRequest,
} from "./governance.ts";
import type { governanceSchemas } from "./governanceSchemas.ts";

export interface DesensitizationContext {
  readonly contextId: string;
  /** False also while the workspace has redaction switched off. */
  readonly enabled: boolean;
  readonly personalRules: boolean;
}

/** In Unicode code points; the end is exclusive. */
export interface DesensitizationMatch {
  readonly start: number;
  readonly end: number;
  readonly replacement: string;
}

export interface DesensitizationTrial {
  readonly text: string;
  /** In the order of the given text. */
  readonly matches: readonly DesensitizationMatch[];
}

interface GovernanceResults {
  readonly configuration: DesensitizationConfiguration;
  readonly tenant: DesensitizationConfiguration;
  readonly common: DesensitizationPreference;
  readonly context: DesensitizationContext;
  /** Those of the given contexts in which redaction is on. */
  readonly sessionStates: { readonly enabledContextIds: readonly string[] };
  readonly saveContext: DesensitizationContext;
  readonly resolve: DesensitizationResolvedContext;
  readonly test: DesensitizationTrial;
}

export type GovernanceCall = keyof typeof governanceSchemas;
export type GovernanceFields<Call extends GovernanceCall> = z.infer<(typeof governanceSchemas)[Call]>;
export type GovernanceResult<Call extends GovernanceCall> = GovernanceResults[Call];

/**
 * The governance request with its types:
 * `askGovernance((request) => api.governance(workspaceId, request), "context", { contextId })`.
 */
export const askGovernance = <Call extends GovernanceCall>(
  send: (request: GovernanceRequest) => Promise<unknown>,
  operation: Call,
  fields: GovernanceFields<Call>,
): Promise<GovernanceResult<Call>> =>
  send({ ...(fields as object), operation }) as Promise<GovernanceResult<Call>>;
