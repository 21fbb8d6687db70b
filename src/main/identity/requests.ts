/*
 * Maps the account's requests from pages to operations of the identity service and decides how the
 * local host takes part in each. The small wrappers choose the order: the host follows after the
 * response, is waited for, or is drained before the operation runs. Rows marked `serialized` take
 * turns, so that two changes of workspace don't overlap; signing in, signing out and closing the
 * account don't queue. The wrappers take a method off the service and call it on its own, so these
 * methods must work without `this`.
 */
import { productPasswordTooLong } from "@corvane/client-sdk/identity/passwordLength.ts";
import type { DesktopAuthState } from "../../shared/identity/authState.ts";
import type { DesktopPasswordLoginResult } from "../../shared/identity/types.ts";
import { identityRequests } from "../../shared/identity/requests.ts";
import { requestRows, type RequestContext } from "../requestRows.ts";
import { endDesktopIdentitySession, finishDesktopIdentitySession, signOutDesktop } from "./accountSession.ts";
import { reconcileDesktopHost, reconcileDesktopHostInBackground } from "./hostBinding.ts";
import type { IdentityService } from "./ports.ts";
import {
  createDesktopWorkspace,
  reconcileDesktopIdentityInBackground,
  removeDesktopWorkspaceBinding,
} from "./workspaceLifecycle.ts";

/** One of the account's operations. */
type Operation<Values extends readonly unknown[], State> = (
  identity: IdentityService,
) => (...values: Values) => Promise<State>;

/** The page gets the response at once, and the local host follows behind it. */
const hostFollows =
  <Values extends readonly unknown[], State extends DesktopPasswordLoginResult>(
    operation: Operation<Values, State>,
  ) =>
  (identity: IdentityService, { dependencies }: RequestContext) =>
  async (...values: Values): Promise<State> => {
    const state = await operation(identity)(...values);
    // A result with `changeRequired` is not a sign-in state, so there is nothing yet that the host
    // could be bound to.
    if (!("changeRequired" in state)) reconcileDesktopHostInBackground(dependencies, state);
    return state;
  };

/** The response waits until the local host works for the new workspace. */
const hostComesAlong =
  <Values extends readonly unknown[]>(operation: Operation<Values, DesktopAuthState>) =>
  (identity: IdentityService, { dependencies }: RequestContext) =>
  (...values: Values) =>
    reconcileDesktopHost(dependencies, operation(identity)(...values));

/** The local host signs off from the workspace first. */
const removesWorkspace =
  (operation: Operation<[workspaceId: string], DesktopAuthState>) =>
  (identity: IdentityService, { dependencies }: RequestContext) =>
  (workspaceId: string) =>
    removeDesktopWorkspaceBinding(dependencies, workspaceId, () => operation(identity)(workspaceId));

const closesAccount =
  (operation: Operation<[], DesktopAuthState>) =>
  (identity: IdentityService, { dependencies }: RequestContext) =>
  async () => {
    // When the operation is refused this rejects, so the finishing step below is not reached and
    // the host goes back to its workspace.
    const state = await endDesktopIdentitySession(dependencies, operation(identity));
    await finishDesktopIdentitySession(dependencies, state);
    return state;
  };

/** Whatever changes who works where is done in turn, but ending the session waits for no other request. */
export const identityRows = requestRows(identityRequests, "identity", {
  // A page that opens doesn't wait for a change that hangs while offline; the host follows in its turn.
  restore: (identity, context) => async () => {
    // Read outside the queue, so the page gets its answer even while an earlier change is stuck
    // there.
    const state = await identity.restore();
    const { dependencies, serializeWorkspaceLifecycle } = context;
    // The state is read again when the turn comes, because a change that was ahead in the queue
    // may have made the first one stale. Binding the host to `state` could return it to a
    // workspace that the user has just left.
    const followed = serializeWorkspaceLifecycle(async () =>
      reconcileDesktopHostInBackground(dependencies, await identity.restore()),
    );
    // Nobody awaits this work, so a failure would otherwise surface as an unhandled rejection.
    void followed.catch(() => undefined);
    // Compares the state that the page was given with the control plane's, and announces a
    // difference.
    reconcileDesktopIdentityInBackground(dependencies, identity, state, serializeWorkspaceLifecycle);
    return state;
  },
  status: { serialized: hostFollows(({ status }) => status) },

  loginWithPassword: hostFollows(({ loginWithPassword }) => loginWithPassword),
  verifyCode: hostFollows(({ verifyCode }) => verifyCode),

  selectWorkspace: { serialized: hostFollows(({ selectWorkspace }) => selectWorkspace) },
  createWorkspace: {
    // The identity service is not passed on, since `createDesktopWorkspace` takes it from the
    // dependencies.
    serialized: (_identity, context) => (input) => createDesktopWorkspace(context.dependencies, input),
  },
  leaveWorkspace: { serialized: removesWorkspace(({ leaveWorkspace }) => leaveWorkspace) },
  deleteWorkspace: { serialized: removesWorkspace(({ deleteWorkspace }) => deleteWorkspace) },

  acceptInvitation: {
    serialized: hostComesAlong(({ acceptInvitation }) => async (credential: string, password?: string) => {
      // Checked before anything is sent, so the credential is not used up by a password that
      // cannot be accepted. No password counts as an empty one and passes.
      if (productPasswordTooLong(password ?? "")) throw new Error("IDENTITY_PASSWORD_TOO_LONG");
      return acceptInvitation(credential, password);
    }),
  },
  acceptPersonalInvitations: {
    serialized: hostComesAlong(({ acceptPersonalInvitations }) => acceptPersonalInvitations),
  },
  completeOnboarding: { serialized: hostComesAlong(({ completeOnboarding }) => completeOnboarding) },

  // Not serialized: a hanging change of workspace must not keep anybody from signing out.
  logout: (_identity, context) => () => signOutDesktop(context),
  disableAccount: closesAccount(({ disableAccount }) => disableAccount),
  deleteAccount: closesAccount(({ deleteAccount }) => deleteAccount),
});
