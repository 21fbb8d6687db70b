/*
 * Carries the loaders and actions of the membership screens through one React context, and wraps
 * the common ways of using them in hooks. The hooks that look up organizations or members go
 * through useOrganizationMembers, so they throw outside a provider. useAction stands apart: it
 * doesn't read the context but takes the action from its caller, and turns the result into a toast
 * or an inline error and then into callbacks.
 */
import type { DirectoryPage } from "@corvane/client-sdk/agents/directory.ts";
import type { AccountCommandRunner } from "@corvane/client-sdk/memberships/accountCommands.ts";
import type * as imports from "@corvane/client-sdk/memberships/imports.ts";
import type {
  DirectoryMember,
  InvitationPage,
  InvitationPageQuery,
  MemberDirectoryPage,
  MemberDirectoryQuery,
  Organization,
  WorkspaceMember,
} from "@corvane/client-sdk/memberships/records.ts";
import type { PersonnelPage } from "@corvane/client-sdk/productSettings/personnel.ts";
import type { SquadDirectoryPage } from "@corvane/client-sdk/squads/records.ts";
import { createContext, use } from "react";
import { productToast } from "../components/feedback/ProductToaster.tsx";
import { useShownText } from "../i18n/useShownText.ts";
import { useMutation } from "../data/useMutation.ts";
import type { FormActionResult, ImportAction, MemberCommand, OrganizationCommand } from "./commands.ts";

/** The first part of every query key of these screens. */
export const MEMBERSHIPS = "memberships";

/**
 * Shared by the digital employee and squad directories, which therefore filter and page by the
 * same five values.
 */
export interface OrganizationListQuery {
  readonly organizationId: string;
  readonly includeDescendants: boolean;
  readonly query: string;
  readonly page: number;
  readonly pageSize: number;
}

/** What the members and organizations screens share. */
export interface OrganizationMembers {
  readonly viewer: Pick<WorkspaceMember, "actorId" | "role">;
  /**
   * The list as the provider holds it. useOrganizationNames and the sheets of existing
   * organizations in the import templates read it without loading anything.
   */
  readonly organizations: readonly Organization[];
  /** The platform's address, where it is one that works on this computer only. */
  readonly localPlatform?: string | undefined;
  readonly loadMemberDirectoryPage: (query: MemberDirectoryQuery) => Promise<MemberDirectoryPage>;
  readonly loadAllMembers: () => Promise<readonly WorkspaceMember[]>;
  readonly loadInvitationPage: (query: InvitationPageQuery) => Promise<InvitationPage>;
  readonly loadPositionPage: (query: string) => Promise<PersonnelPage>;
  readonly loadDigitalEmployeeDirectoryPage: (query: OrganizationListQuery) => Promise<DirectoryPage>;
  readonly loadSquadDirectoryPage: (query: OrganizationListQuery) => Promise<SquadDirectoryPage>;
  readonly loadInviteLoginPolicy: () => Promise<{ readonly loginMethods: readonly string[] }>;
  readonly accountCommand: AccountCommandRunner;
  readonly memberAction: (command: MemberCommand) => Promise<FormActionResult>;
  /** As they stand now. */
  readonly loadOrganizations: () => Promise<readonly Organization[]>;
  readonly organizationAction: (command: OrganizationCommand) => Promise<FormActionResult>;
  readonly memberImportAction: ImportAction<
    imports.MemberImportMode,
    imports.MemberImportRow,
    imports.MemberImportPreview
  >;
  readonly organizationImportAction: ImportAction<
    imports.OrganizationImportMode,
    imports.OrganizationImportRow,
    imports.OrganizationImportPreview
  >;
}

export const ProductOrganizationMembersProvider = createContext<OrganizationMembers | undefined>(undefined);

export function useOrganizationMembers(): OrganizationMembers {
  const value = use(ProductOrganizationMembersProvider);
  // The context's default is undefined, so a screen rendered without the provider fails here with
  // a clear code instead of later, on a missing loader.
  if (!value) throw new Error("ORGANIZATION_MEMBERS_PROVIDER_MISSING");
  return value;
}

export function useOrganizationNames(): (id: string | undefined) => string | undefined {
  const { organizations } = useOrganizationMembers();
  // An undefined id and an id that isn't in the list both give undefined, so the caller decides
  // what to show instead of a name.
  return (id) => organizations.find((organization) => organization.id === id)?.name;
}

/** The member as the directory shows them now; as given, once they have left. */
export function useNewestMember(): (member: DirectoryMember) => Promise<DirectoryMember> {
  const { loadMemberDirectoryPage } = useOrganizationMembers();
  return async (member) => {
    // Asks for this one actorId. A page that comes back without it makes the given member the
    // answer, but a failed load still rejects.
    const { items } = await loadMemberDirectoryPage({ actorIds: [member.actorId], page: 1, limit: 10 });
    return items.find(({ actorId }) => actorId === member.actorId) ?? member;
  };
}

interface ActionOptions<Result> {
  /** For dialogs: the failure is left in `error` instead of a toast, and a second submit is ignored. */
  readonly inline?: boolean;
  /**
   * Gets error results too, while onSuccess runs for the kind "success" alone and after this one.
   */
  readonly onResult?: (result: Result) => void;
  readonly onSuccess?: () => void;
}

/** Runs one of the actions with its busy state, and shows its message. */
export function useAction<Command, Result extends FormActionResult<unknown>>(
  action: (command: Command) => Promise<Result>,
  { inline = false, onResult, onSuccess }: ActionOptions<Result> = {},
) {
  const [error, setError] = useShownText();
  const { mutate, isPending } = useMutation(action, {
    concurrent: !inline,
    onSuccess(result) {
      // Any result that isn't an error clears the message of an earlier attempt.
      setError(result.kind === "error" ? result.message : undefined);
      if (result.kind === "error" && !inline) productToast.error(result.message);
      // Has to come before the return below, or callers such as ImportDialog would never hear of
      // an error.
      onResult?.(result);
      if (result.kind !== "success") return;
      productToast.success(result.message);
      onSuccess?.();
    },
  });
  // During a new attempt the old message is hidden, so a dialog doesn't show a stale failure
  // beside its busy button.
  return { submit: mutate, isPending, error: isPending ? undefined : error };
}
