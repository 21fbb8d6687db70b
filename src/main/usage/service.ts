/*
 * Answers two usage questions about a workspace: a report from a free-form query, and a summary
 * for a range of days. Both check the request before asking the scope for a tenant and bearer, and
 * only then call the control plane. The report is passed on with avatar addresses added, while the
 * summary goes through parseUsage, which also holds it against the range and zone that were asked
 * for.
 */
import type { ControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { inlineContentUrl } from "@corvane/client-sdk/files/fileAddresses.ts";
import type { UsageEntity, UsageReport } from "@corvane/client-sdk/usage/report.ts";
import { isTimeZone, isUsageRange, validateUsageReportQuery } from "@corvane/client-sdk/usage/reportQuery.ts";
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import type { WorkspaceUsage } from "../../shared/usage/statistics.ts";
import { workspaceScope, type ScopeIdentity } from "../identity/workspaceScope.ts";
import { parseUsage, RESPONSE_INVALID, usageDate, usageUuid, WORKSPACE_INVALID } from "./statistics.ts";

/** What the current workspace uses. Every member may read it. */
export class DesktopUsageService {
  readonly #scope: ReturnType<typeof workspaceScope>;
  readonly #client: ControlPlaneClient;

  constructor(client: ControlPlaneClient, identity: ScopeIdentity) {
    this.#client = client;
    this.#scope = workspaceScope(identity, {
      invalid: WORKSPACE_INVALID,
      denied: "DESKTOP_USAGE_WORKSPACE_SCOPE_DENIED",
    });
  }

  async report(workspaceId: string, query: unknown): Promise<UsageReport> {
    const valid = validateUsageReportQuery(query);
    const { tenantId, bearer } = await this.#scope(workspaceId);
    const report = await this.#client.getUsageReportV1(tenantId, workspaceId, valid, bearer);
    // Spreading an undefined avatarObjectId adds nothing, so an entity without an avatar gets no
    // avatarUrl key at all.
    const withAvatar = <Entity extends UsageEntity>(entity: Entity): Entity => ({
      ...entity,
      ...(entity.avatarObjectId && { avatarUrl: inlineContentUrl(workspaceId, entity.avatarObjectId) }),
    });
    return { ...report, rows: report.rows.map(withAvatar), ranking: report.ranking.map(withAvatar) };
  }

  async load(
    workspaceId: string,
    from: string,
    to: string,
    givenZone: string,
    projectId = "",
  ): Promise<WorkspaceUsage> {
    // The dates are checked one by one before the range, so isUsageRange sees only real calendar
    // dates.
    parse(usageUuid, workspaceId, WORKSPACE_INVALID);
    parse(usageDate, from, RESPONSE_INVALID);
    parse(usageDate, to, RESPONSE_INVALID);
    if (!isUsageRange(from, to)) throw new Error("DESKTOP_USAGE_RANGE_INVALID");
    // The trimmed zone is both sent and compared with the answer: " UTC " is requested as "UTC"
    // and must come back as "UTC".
    const zone = givenZone.trim();
    if (zone === "" || !isTimeZone(zone)) throw new Error("DESKTOP_USAGE_ZONE_INVALID");
    if (projectId !== "") parse(usageUuid, projectId, RESPONSE_INVALID);
    const { tenantId, bearer } = await this.#scope(workspaceId);
    const answer = await this.#client.getWorkspaceUsageV1(
      tenantId,
      workspaceId,
      from,
      to,
      zone,
      projectId,
      bearer,
    );
    return parseUsage(answer, { from, to, zone });
  }
}
