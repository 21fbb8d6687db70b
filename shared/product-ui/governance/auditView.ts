/*
 * Reshapes an audit page from the client SDK into the form the audit view reads. productAuditPage
 * is the entry point: it maps the items through productAuditEntry and the summary through
 * auditHealth, and passes facets and paging on as they are. Nothing is fetched or changed in
 * place; each function builds a new object.
 */
import type {
  GovernanceAuditEntry,
  GovernanceAuditFacets,
  GovernanceAuditPage,
  GovernanceAuditSummary,
} from "@corvane/client-sdk/governance/auditRecords.ts";
import { present } from "@corvane/client-sdk/validation/values.ts";

interface AuditViewPrincipal {
  readonly id?: string;
  readonly displayName?: string;
  readonly email?: string;
  readonly role: "ACTOR";
  readonly type: "HUMAN";
}

export interface AuditViewEntry extends GovernanceAuditEntry {
  readonly principalChain: readonly [AuditViewPrincipal];
}

type Ingestion = Pick<
  GovernanceAuditSummary,
  | "latestOccurredAt"
  | "ingestionLagP95Ms"
  | "maxIngestionLagMs"
  | "healthSampleCount"
  | "continuityStatus"
  | "healthAsOf"
  | "highRiskCount"
  | "alertCount"
>;

/** How well the log keeps up with what happens, and what in it deserves a look. */
export interface AuditViewHealth extends Ingestion {
  /** No server says yet whether records are missing. */
  readonly status: "unknown";
  /**
   * Left out, not set to undefined, when the summary has no such time.
   */
  readonly lastIngestedAt?: string;
  readonly totalCount: number;
  /**
   * Filled from deniedOrFailedCount, so failures are counted here too.
   */
  readonly deniedCount: number;
}

export interface AuditViewPage {
  readonly entries: readonly AuditViewEntry[];
  readonly totalCount: number;
  readonly facets: GovernanceAuditFacets;
  readonly nextCursor?: string;
  readonly hasMore: boolean;
  readonly health: AuditViewHealth;
}

/**
 * Keeps the entry's own fields and adds a chain of exactly one principal. With only an actor id of
 * "ada", that principal is the id plus the fixed role and type.
 */
export const productAuditEntry = (entry: GovernanceAuditEntry): AuditViewEntry => ({
  ...entry,
  principalChain: [
    {
      ...present({ id: entry.actorId, displayName: entry.actorDisplayName, email: entry.actorEmail }),
      role: "ACTOR",
      type: "HUMAN",
    },
  ],
});

/**
 * Renames three fields and carries the rest over through same, so a total of 9 becomes a
 * totalCount of 9.
 */
export const auditHealth = ({
  total: totalCount,
  deniedOrFailedCount: deniedCount,
  latestIngestedAt: lastIngestedAt,
  ...same
}: GovernanceAuditSummary): AuditViewHealth => ({
  status: "unknown",
  ...present({ lastIngestedAt }),
  ...same,
  totalCount,
  deniedCount,
});

/**
 * The total appears twice on purpose of the types: on the page and inside health, both from the
 * same summary.
 */
export const productAuditPage = ({ items, summary, ...same }: GovernanceAuditPage): AuditViewPage => ({
  entries: items.map(productAuditEntry),
  totalCount: summary.total,
  ...same,
  health: auditHealth(summary),
});
