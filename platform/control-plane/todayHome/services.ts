import type { TodayBriefMaterials } from "@corvane/client-sdk/todayHome/brief/materials.ts";
import { serviceKey } from "../services.ts";
import type { TodayMember } from "./changes.ts";

export interface NewCompanionMessage {
  /** "moment" announces a moment's post; a brief's announcement has `editionSignal: "true"` in `sourceRef`. */
  readonly category: string;
  readonly title: string;
  readonly body: string;
  readonly sourceRef?: Readonly<Record<string, unknown>>;
}

/**
 * What the companion says to a member of its own accord; returns the message's id. Whoever calls it has
 * asked the member's companion policy whether this is the time.
 */
export const postCompanionMessage =
  serviceKey<(member: TodayMember, message: NewCompanionMessage) => string>("companion messages");

export interface BriefSourceWithdrawal {
  /** Without a workspace, all of the tenant's. */
  readonly member: Pick<TodayMember, "tenantId" | "actorId"> & { readonly workspaceId?: string | undefined };
  readonly change: {
    /** Texts of which one stands in every edition that quotes such a source. */
    readonly mentions: readonly string[];
    /** The sources among an edition's that are withdrawn. */
    readonly withdrawnOf: (input: TodayBriefMaterials) => readonly string[];
  };
}

/**
 * Takes sources that are deleted, or that the member may not see any more, out of the stored editions and out of one that
 * is being written. Call it inside the transaction of the change.
 */
export const withdrawBriefSources =
  serviceKey<(member: BriefSourceWithdrawal["member"], change: BriefSourceWithdrawal["change"]) => void>(
    "brief source withdrawals",
  );

/** For sources that are known by their ids. */
export const briefSources = (ids: readonly string[]): BriefSourceWithdrawal["change"] => ({
  mentions: ids,
  withdrawnOf: () => ids,
});
