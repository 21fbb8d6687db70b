import type { ProfileGender } from "@corvane/client-sdk/identity/profile.ts";
import type { DeliveryStatus, ImportInput, ImportPreview } from "@corvane/client-sdk/memberships/imports.ts";
import type {
  EditableRole,
  InvitationRole,
  OrganizationInput,
} from "@corvane/client-sdk/memberships/records.ts";
import type { MemberRemovalImpact, MemberRemovalPlan } from "@corvane/client-sdk/memberships/removal.ts";

/** The commands that screens send to their adapter, and their results. */

/** The member editor's fields. An empty string is no value. */
export interface MemberForm {
  readonly displayName: string;
  readonly role: EditableRole;
  readonly organizationId: string;
  readonly directSupervisorActorId: string;
  readonly employeeNumber: string;
  readonly phoneNumber: string;
  readonly gender: ProfileGender;
  readonly positionId: string;
}

export interface RemovalTarget {
  readonly actorId: string;
  readonly version: number;
  readonly plan: MemberRemovalPlan;
}

type Batch = { readonly actorIds: readonly string[] };
type One = { readonly actorId: string };

export type MemberCommand = Readonly<
  | { command: "create"; role: InvitationRole; emails: string }
  | { command: "revoke"; invitationId: string }
  | ({ command: "change-role"; role: EditableRole } & One)
  | ({ command: "change-personal-assistant"; enabled: boolean; version: number } & One)
  /** `current` is what the form showed when it opened; only the differences are written. */
  | ({ command: "update-member"; version: number; current: MemberForm; next: MemberForm } & One)
  | ({ command: "change-organization"; organizationId: string | undefined } & One)
  | ({ command: "remove" } & One)
  | ({ command: "bulk-change-role"; role: EditableRole } & Batch)
  | ({ command: "bulk-change-organization"; organizationId: string | undefined } & Batch)
  | ({ command: "bulk-remove" } & Batch)
  | ({ command: "preview-removal" } & Batch)
  | { command: "remove-with-projects"; targets: readonly RemovalTarget[] }
>;

export type OrganizationCommand = Readonly<
  | { command: "create"; input: OrganizationInput }
  /** `seen` is what the user was shown; only the differences are written. */
  | { command: "update"; organizationId: string; input: OrganizationInput; seen: OrganizationInput }
  | { command: "delete"; organizationId: string }
>;

export interface IssuedInvitationLink {
  readonly email: string;
  readonly path: string;
  readonly deliveryStatus?: DeliveryStatus;
}

export interface FormActionResult<Preview = never> {
  readonly kind: "success" | "error" | "idle";
  /** Translated. Empty only with "idle". */
  readonly message: string;
  /** Somebody else has changed the record meanwhile. */
  readonly isVersionConflict?: true;
  readonly preview?: Preview;
  /** Also with an error: the links that were issued before it. */
  readonly issuedInvitationLinks?: readonly IssuedInvitationLink[];
  readonly removalImpacts?: readonly (MemberRemovalImpact & One)[];
  readonly removedActorIds?: readonly string[];
  readonly createdOrganizationId?: string;
}

/** Actions never reject. */
export type ImportAction<Mode, Row, Preview extends ImportPreview> = (
  step: "preview" | "commit",
  input: ImportInput<Mode, Row>,
) => Promise<FormActionResult<Preview>>;
