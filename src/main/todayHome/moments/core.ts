import type { ControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import type { MomentWorkRecord } from "../../digitalCompanion/home/momentWork.ts";
import type { ExecutionOrigin } from "../../hostProgram/executionOrigin.ts";
import type { MomentScopes, MomentsIdentity, MomentWorkScope } from "./scope.ts";

export interface MomentNotification {
  readonly workspaceSlug: string;
  readonly messageId: string;
  readonly postId: string;
  /** In milliseconds. */
  readonly claimUntil: number;
  /** Whether the user for whom it was claimed is still signed in. */
  readonly isCurrent: () => Promise<boolean>;
}

export interface MomentNotificationPort {
  /** Whether the system shows notifications; never prompts the user. */
  permission(): Promise<boolean>;
  /** True only once the system has shown it, in time and for the same login. */
  show(notification: MomentNotification): Promise<boolean>;
}

/** One small private file for each piece of work. */
export interface MomentReceiptStore {
  load(name: string): Promise<string | undefined>;
  save(name: string, content: string): Promise<void>;
}

export interface MomentsOptions {
  readonly client: ControlPlaneClient;
  readonly identity: MomentsIdentity;
  readonly baseUrl: string;
  readonly fetchImpl: typeof fetch;
  readonly executionOrigin?: ExecutionOrigin | undefined;
  readonly notifications?: MomentNotificationPort | undefined;
  readonly receipts?: MomentReceiptStore | undefined;
  /** The conversation on this computer that does a piece of work. */
  readonly readMomentWorkRecord?:
    | ((scope: MomentWorkScope, postId: string, actionId: string) => Promise<MomentWorkRecord>)
    | undefined;
}

export interface MomentsCore extends MomentsOptions {
  readonly scopes: MomentScopes;
}
