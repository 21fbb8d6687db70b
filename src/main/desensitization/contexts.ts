/*
 * Fetches redaction policies through the scope service and checks the preferences before callers
 * act on them. Both policy lookups go through the governance request, while a stored preference
 * has a request of its own. A file without a context gets a switched-off policy built from the
 * tenant's configuration. The reader caches nothing, so each call asks again.
 */
import * as z from "zod/mini";
import type {
  DesensitizationConfiguration,
  DesensitizationPreference,
  DesensitizationResolvedContext,
} from "@corvane/client-sdk/desensitization/governance.ts";
import { desensitizationStrategies } from "@corvane/client-sdk/desensitization/policy.ts";
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import { isRecord } from "@corvane/client-sdk/validation/values.ts";
import type { DesensitizationScope, ScopeService } from "./scope.ts";

/**
 * Unknown keys are kept, so added fields reach the caller. The values in `types` aren't examined
 * here, only that it is a record. `z.lazy` puts off building the schema until it is first used.
 */
const preferenceSchema = z.lazy(() =>
  z.looseObject({
    protocolVersion: z.literal(2),
    enabled: z.boolean(),
    rulesOnly: z.optional(z.boolean()),
    strategy: z.enum(desensitizationStrategies),
    types: z.record(z.string(), z.unknown()),
    version: z.int(),
  }),
);

/**
 * The cast goes through `unknown` because the schema is looser than the declared type.
 */
const readPreference = (value: unknown) =>
  parse(
    preferenceSchema,
    value,
    "DESENSITIZATION_PREFERENCE_INVALID",
  ) as unknown as DesensitizationPreference;

/** Reads the policies that the control plane keeps. */
export class PolicyReader {
  readonly #scopes: ScopeService;

  constructor(scopes: ScopeService) {
    this.#scopes = scopes;
  }

  governance(scope: DesensitizationScope, request: { readonly operation: string }, signal?: AbortSignal) {
    return this.#scopes.request(
      scope,
      (client, id, bearer, options) =>
        client.manageFileDesensitizationGovernanceV1(id, request as never, bearer, options),
      signal,
    );
  }

  async configuration(
    scope: DesensitizationScope,
    signal?: AbortSignal,
  ): Promise<DesensitizationConfiguration> {
    const configuration = await this.governance(scope, { operation: "configuration" }, signal);
    return configuration as DesensitizationConfiguration;
  }

  async preference(scope: DesensitizationScope, signal?: AbortSignal): Promise<DesensitizationPreference> {
    const preference: unknown = await this.#scopes.request(
      scope,
      (client, id, bearer, options) => client.getDesensitizationPreferenceV1(id, bearer, options),
      signal,
    );
    return readPreference(preference);
  }

  /** The policy for one session, draft or task. Files that belong to none are never redacted. */
  async resolve(
    scope: DesensitizationScope,
    contextId: string | undefined,
    signal?: AbortSignal,
  ): Promise<DesensitizationResolvedContext> {
    if (contextId !== undefined) {
      const request = { operation: "resolve", contextId };
      const resolved = await this.governance(scope, request, signal);
      // Whatever can't be understood must not let a file pass.
      if (!isRecord(resolved)) throw new Error("DESENSITIZATION_PREFERENCE_INVALID");
      // Called for its exception alone; the whole answer is returned below, with the epoch and the
      // personal-rules flag as they came.
      readPreference(resolved["preference"]);
      return resolved as unknown as DesensitizationResolvedContext;
    }
    // Even a switched-off policy needs this request, because the strategy, version and epoch come
    // from the tenant. If it fails, so does `resolve`, and no default is returned.
    const { tenant } = await this.configuration(scope, signal);
    return {
      preference: {
        protocolVersion: 2,
        enabled: false,
        strategy: tenant.strategy,
        types: {},
        version: tenant.version,
        rulesOnly: false,
      },
      personalRules: false,
      tenantEpoch: tenant.epoch,
    };
  }
}
