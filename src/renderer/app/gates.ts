/*
 * Works out from the frame's state alone which screen the window shows. The checks run from top to
 * bottom and the first that applies returns its gate, so their order is the order of the screens.
 * Finishing a screen merges its `passed` fields into the state, after which the same checks fall
 * through to a later gate. A gate without `passed` ends only when the state changes in another
 * way, such as by a new sign-in state.
 */
import {
  currentWorkspace,
  type SignedInState,
  type SignedInWorkspace,
} from "../../shared/identity/authState.ts";
import { scopeOf, type FrameState } from "./frameState.ts";

interface Step {
  /** Distinguishes this screen from the same one for another user. */
  readonly key: string;
  /** What changes when the screen has done its part. */
  readonly passed?: Partial<FrameState>;
}

interface ForAccount extends Step {
  readonly account: SignedInState;
}

interface InWorkspace extends ForAccount {
  readonly workspace: SignedInWorkspace;
}

export type Gate =
  | (Step & { readonly shows: "checking" | "login" })
  | (ForAccount & { readonly shows: "invitation"; readonly invitationCode: string })
  | (ForAccount & { readonly shows: "personalInvitations" | "workspaces" })
  | (InWorkspace & {
      readonly shows: "personalization";
      /** Requested by the user. */
      readonly replay?: boolean;
      readonly newWorkspace?: boolean;
    })
  | (InWorkspace & { readonly shows: "shell" });

/** What stands between a start and the workspace, in this order: the first that holds is shown. */
export function gateOf(state: FrameState): Gate {
  const { auth, pendingDeepLinks, personalizationDoneScopes } = state;
  // An empty list of links is an answer and goes on; only undefined still waits.
  if (!auth || !pendingDeepLinks) return { shows: "checking", key: "checking" };
  if (!auth.authenticated) return { shows: "login", key: "login" };
  const account = auth;
  const { actorId } = account;

  const invitation = pendingDeepLinks.find((link) => link.kind === "invite");
  if (invitation) {
    const { invitationCode } = invitation;
    // Drops this one link by identity, so a second invitation in the list is shown next.
    const passed = { pendingDeepLinks: pendingDeepLinks.filter((link) => link !== invitation) };
    return { shows: "invitation", key: `invitation ${invitationCode}`, account, invitationCode, passed };
  }

  if (!account.canCreateFirstWorkspace && state.personalInvitationsDoneFor !== actorId) {
    const passed = { personalInvitationsDoneFor: actorId };
    return { shows: "personalInvitations", key: `invitations ${actorId}`, account, passed };
  }

  const workspace = currentWorkspace(account);
  const scope = scopeOf(account);
  if (!workspace || !scope) return { shows: "workspaces", key: `workspaces ${actorId}`, account };

  const place = { account, workspace };
  // Comes before the check of done scopes, since a replay is wanted although the scope is done.
  if (state.replayingPersonalization) {
    const passed = { replayingPersonalization: false };
    return { shows: "personalization", key: `replay ${scope}`, replay: true, ...place, passed };
  }
  const newWorkspace = scope === state.createdWorkspaceOnboardingScope;
  if (newWorkspace || !personalizationDoneScopes.has(scope)) {
    // A copy, because `gateOf` runs before the screen is passed and must leave the state's own set
    // untouched. The created scope is cleared too, or `newWorkspace` would hold again and the gate
    // would never end.
    const passed = {
      personalizationDoneScopes: new Set([...personalizationDoneScopes, scope]),
      createdWorkspaceOnboardingScope: undefined,
    };
    return { shows: "personalization", key: `personalization ${scope}`, newWorkspace, ...place, passed };
  }
  return { shows: "shell", key: `shell ${scope}`, ...place };
}
