import type { Translate } from "@corvane/localization";
import type { WorkspaceBridgeApi } from "../../bridge/api.ts";

/** What the actions of the members and organizations screens work with. */
export interface ActionScope {
  readonly memberships: WorkspaceBridgeApi["memberships"];
  readonly viewerId: string;
  readonly invitationLink: (credential: string) => string;
  readonly t: Translate;
  readonly formatNumber: (value: number) => string;
  /** Never rejects: a change that was made is a success, and a failed reload shows in the list. */
  readonly reload: () => Promise<void>;
  readonly refreshNames: () => Promise<void>;
}
