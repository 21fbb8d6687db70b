import type { Translate } from "@corvane/localization";
import type { DesktopBridgeApi } from "../../bridge/api.ts";

/** What the actions of the members and organizations screens work with. */
export interface ActionScope {
  readonly memberships: DesktopBridgeApi["memberships"];
  readonly workspaceId: string;
  readonly viewerId: string;
  readonly t: Translate;
  readonly formatNumber: (value: number) => string;
  /** Never rejects: a change that was made is a success, and a failed reload shows in the list. */
  readonly reload: () => Promise<void>;
  readonly refreshNames: () => Promise<void>;
}

export const invitationPath = (credential: string): string => `corvane://invite/${credential}`;
