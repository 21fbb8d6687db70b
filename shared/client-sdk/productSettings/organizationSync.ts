import * as z from "zod/mini";

export const organizationSyncProviders = ["WECOM", "FEISHU"] as const;

/** An outside directory that departments and people can be imported from. */
export interface OrganizationSyncSource {
  readonly provider: (typeof organizationSyncProviders)[number];
  readonly configured: boolean;
  readonly lastSyncedAt?: string;
}

export const organizationSyncCall = z.lazy(() =>
  z.discriminatedUnion("action", [
    z.strictObject({ action: z.literal("status") }),
    z.strictObject({ action: z.literal("run"), provider: z.enum(organizationSyncProviders) }),
  ]),
);

export type OrganizationSyncCall = z.infer<typeof organizationSyncCall>;

export interface OrganizationSyncResults {
  readonly status: readonly OrganizationSyncSource[];
  readonly run: void;
}
