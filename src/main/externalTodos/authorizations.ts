/*
 * Carries a member's login at the office platform from the request to the copy at the control
 * plane. `beginExternalTodoAuthorization` joins the login running for the same owner or starts
 * `authorize`, which looks up the application, adds its OAuth client, lets the engine log in and
 * shares a usable result; the site is then remembered for agents. Running logins and known
 * applications live in maps of `core`. A login can outlast a token or a change of member, so the
 * scope is read again after the wait and compared with the first. Revoking handles the control
 * plane's copy first and the engine last.
 */
import { randomUUID } from "node:crypto";
import type { OstrelApplication, OstrelScope } from "@corvane/assistant-runtime/ostrel-kelt/engine.ts";
import {
  isUsableAuthorization,
  type ExternalTodoAuthorizationResult,
} from "@corvane/client-sdk/externalTodos/records.ts";
import { sameWorkbenchOwner } from "@corvane/client-sdk/identity/sessionScope.ts";
import type { Locale } from "@corvane/localization/locales.ts";
import type { WorkspaceApiScope } from "../identity/workspaceScope.ts";
import {
  authorizationKey,
  messageOf,
  ostrelApplication,
  ostrelScope,
  problemCode,
  requireKelt,
  requireUuid,
  type ExternalTodoCore,
  type NamedApplication,
} from "./core.ts";
import type { TodoAuthorizations } from "./members.ts";
import { revokeOstrelWebAuthorization, shareOstrelWorkflowAuthorization } from "./webSession.ts";

const APPLICATION_INVALID = "DESKTOP_UNIFIED_TODO_APPLICATION_INVALID";
const AUTHORIZATION_FAILED = "OSTREL_KELT_AUTHORIZATION_FAILED";
const CANCELLED = "OSTREL_KELT_AUTHORIZATION_CANCELLED";
const SYNC_FAILED = "OSTREL_KELT_WEB_SESSION_SYNC_FAILED";
const NO_OAUTH_CLIENT = "UNIFIED_TODO_OAUTH_CREDENTIAL_NOT_CONFIGURED";

/** Normal ends of an authorisation. */
const ENDS: readonly string[] = [CANCELLED, "OSTREL_KELT_AUTHORIZATION_REPLACED"];

/**
 * Makes a new error for each throw, so the stack shows where it happened.
 */
const scopeInvalid = () => new Error("OSTREL_KELT_SCOPE_INVALID");

/**
 * Rejects once its caller may no longer go on. Its absence matters too: `authorize` then brings
 * its own check, and asking again reopens the running login.
 */
type Guard = (() => Promise<void>) | undefined;
type Turn = Parameters<TodoAuthorizations["beginExternalTodoAuthorization"]>[4];

/** The member's logins at the office platform: one runs at a time for each application, whoever asks for it. */
export function todoAuthorizations(core: ExternalTodoCore): TodoAuthorizations {
  /** Read anew each time: nobody signs in to an application that they no longer see. */
  async function ostrelApplicationForMember(
    { api }: WorkspaceApiScope,
    applicationId: string,
  ): Promise<NamedApplication> {
    const listing = await api.listExternalTodosV1("ALL", applicationId, "", 1, 1, "false", "", "");
    // The provider has to match as well: an application of another provider counts as missing,
    // even with the right id.
    const isIt = (each: { readonly applicationId: string; readonly providerType: string }) =>
      each.applicationId === applicationId && each.providerType === "OSTREL_KELT";
    // A summary without an address is passed over, so that a to-do of the application can supply
    // one. If that has none either, `ostrelApplication` throws its own code for a missing address.
    const found =
      listing.applicationCounts.find((summary) => isIt(summary) && summary.pcBaseUrl) ??
      listing.items.find(isIt);
    if (!found) throw new Error("OSTREL_KELT_APPLICATION_CONTEXT_MISSING");
    const application = ostrelApplication(found);
    // `remember` reads the address from here after the login.
    core.applications.set(applicationId, application);
    return application;
  }

  /** The secret goes to the engine and nowhere else. */
  async function withOstrelOAuthCredentials(
    { api }: WorkspaceApiScope,
    application: OstrelApplication,
  ): Promise<OstrelApplication> {
    try {
      const { clientId, clientSecret } = await api.getUnifiedTodoOAuthCredentialV1(application.id);
      // A copy, so the object kept in `core.applications` never holds the secret.
      return { ...application, oauthClientId: clientId, oauthClientSecret: clientSecret };
    } catch (failure) {
      const code = problemCode(failure, AUTHORIZATION_FAILED);
      // An application without an OAuth client is a normal case: the engine gets it as it is.
      // Other failures stop the login.
      if (code === NO_OAUTH_CLIENT) return application;
      throw new Error(code);
    }
  }

  /** With a token of now: signing in takes people minutes. */
  async function share(owner: OstrelScope): Promise<void> {
    const { authorization } = core;
    // With no control plane authorization there is nowhere to put a copy, and the login stays on
    // this computer.
    if (!authorization) return;
    const { engine } = await requireKelt(core);
    try {
      const now = await core.scopeOf(owner.workspaceId);
      // The token is new, so it must still be the token of the member who logged in; otherwise one
      // member's login would be stored under another.
      if (!sameWorkbenchOwner(now, owner)) throw scopeInvalid();
      await shareOstrelWorkflowAuthorization(authorization, { ...owner, bearer: now.bearer }, engine);
    } catch {
      // Whatever fails above, the changed member included, comes out as this one code.
      throw new Error(SYNC_FAILED);
    }
  }

  async function authorize(
    scope: WorkspaceApiScope,
    applicationId: string,
    locale: Locale,
    assertCurrent: Guard,
    turn: Turn,
  ): Promise<ExternalTodoAuthorizationResult> {
    const owner = ostrelScope(scope, applicationId);
    // Used when the caller brings no check. It needs no token, and an owner that can't be read
    // counts as changed, which cancels the login.
    const guard = async () => {
      const now = await core.ownerOf(scope.workspaceId).catch(() => undefined);
      if (!now || !sameWorkbenchOwner(now, scope)) throw new Error(CANCELLED);
    };
    try {
      // Runs before the credentials are fetched: whoever doesn't see the application gets no
      // further.
      const application = await ostrelApplicationForMember(scope, applicationId);
      const descriptor = await withOstrelOAuthCredentials(scope, application);
      const { engine } = await requireKelt(core);
      // `userId` is taken out here, so it isn't part of the result.
      const { userId: _, ...status } = await engine.ensureAuthorization(
        owner,
        descriptor,
        locale,
        assertCurrent ?? guard,
        turn?.onOpened,
        turn?.beforeOpening,
      );
      if (isUsableAuthorization(status)) {
        // The turn may have ended while people signed in; its login must not be sent to the
        // control plane then.
        await assertCurrent?.();
        await share(owner);
      }
      return { applicationId, systemName: application.systemName, ...status };
    } catch (failure) {
      const message = messageOf(failure);
      // Only codes of these two families are reported as they stand. "OSTREL_KELT_SCOPE_INVALID"
      // passes, while "fetch failed" is reported as AUTHORIZATION_FAILED, so text that might hold
      // an address stays out. The caller still gets the original failure.
      const code = /^(?:OSTREL_KELT|UNIFIED_TODO)_[A-Z_]+$/.test(message) ? message : AUTHORIZATION_FAILED;
      if (!ENDS.includes(code)) core.reportFailure(code);
      throw failure;
    }
  }

  function start(owner: OstrelScope, run: () => Promise<ExternalTodoAuthorizationResult>) {
    const key = authorizationKey(owner);
    const running = run().finally(() => {
      // Removes the entry only if it is still this login's, so a late end can't drop a newer one
      // under the same key.
      if (core.authorizations.get(key) === running) core.authorizations.delete(key);
    });
    core.authorizations.set(key, running);
    return running;
  }

  async function reopen(owner: OstrelScope): Promise<void> {
    // With no login running there is nothing to show, and that is no error.
    if (!core.authorizations.has(authorizationKey(owner))) return;
    await (await requireKelt(core)).engine.reopenAuthorization(owner);
  }

  /** Agents ask for this site when nobody names another. */
  async function remember(scope: WorkspaceApiScope, applicationId: string, assertCurrent: Guard) {
    const { ostrelKeltSiteOrigin } = await import("@corvane/assistant-runtime/ostrel-kelt/sites.ts");
    const baseUrl = ostrelKeltSiteOrigin(core.applications.get(applicationId)?.pcBaseUrl);
    if (baseUrl === undefined) return;
    const { engine } = await requireKelt(core);
    // The engine gets this check along with the site, so that a turn that has ended, another
    // member or a changed selection stops the remembering.
    await engine.rememberWorkbenchSite(scope, { baseUrl, applicationId }, async () => {
      await assertCurrent?.();
      const now = await core.scopeOf(scope.workspaceId);
      const isSame = now.state.selectionVersion === scope.state.selectionVersion;
      if (!isSame || !sameWorkbenchOwner(now, scope)) throw scopeInvalid();
    });
  }

  return {
    ostrelApplications: core.applications,

    async beginExternalTodoAuthorization(workspaceId, applicationId, locale, assertCurrent, turn) {
      requireUuid(applicationId, APPLICATION_INVALID);
      const scope = await core.scopeOf(workspaceId);
      const owner = ostrelScope(scope, applicationId);
      // When nothing is running, no await lies between this lookup and the entry made by `start`.
      // That is what keeps two simultaneous requests from starting two logins.
      const running = core.authorizations.get(authorizationKey(owner));
      // Somebody who asks again may have lost the window, so it is shown again. A caller with a
      // guard joins quietly.
      if (running && !assertCurrent) await reopen(owner);
      // Whoever joins shares the locale, guard and hooks of the one who started.
      const result = await (running ??
        start(owner, () => authorize(scope, applicationId, locale, assertCurrent, turn)));
      // The wait may have been long: a result must not go to a member who has signed in meanwhile.
      const now = await core.scopeOf(workspaceId);
      if (!sameWorkbenchOwner(now, scope)) throw scopeInvalid();
      // A guarded request without a turn leaves the remembered site as it is.
      if ((!assertCurrent || turn) && isUsableAuthorization(result))
        await remember(now, applicationId, assertCurrent);
      return result;
    },

    async reopenOstrelAuthorization(workspaceId, applicationId, actorId) {
      const scope = await core.scopeOf(workspaceId);
      // The workspace has to be the selected one, and the member the one who asked; otherwise
      // nothing is brought to the front.
      const isCurrent = scope.state.currentWorkspaceId === workspaceId;
      if (scope.actorId !== actorId || !isCurrent) throw new Error(CANCELLED);
      await reopen(ostrelScope(scope, applicationId));
    },

    /** Ends the login on this computer in any case; a failure says that the control plane's copy may remain. */
    async revokeExternalTodoAuthorization(workspaceId, applicationId) {
      requireUuid(applicationId, APPLICATION_INVALID);
      // `ownerOf` needs no token, so signing out works without a network.
      const owner = ostrelScope(await core.ownerOf(workspaceId), applicationId);
      const { engine } = await requireKelt(core);
      let isCloudRevoked = true;
      if (core.authorization)
        try {
          // Inside the `try` because getting a token can fail as well, and that must not keep the
          // engine from revoking.
          const { bearer } = await core.scopeOf(workspaceId);
          await revokeOstrelWebAuthorization(core.authorization, { ...owner, bearer });
        } catch {
          isCloudRevoked = false;
        }
      await engine.revoke(owner);
      // Thrown last, when the login here has already ended.
      if (!isCloudRevoked) throw new Error(SYNC_FAILED);
    },

    async ostrelAuthorizationApplicationName(workspaceId, applicationId) {
      requireUuid(applicationId, APPLICATION_INVALID);
      const scope = await core.scopeOf(workspaceId);
      // Goes through the same fresh lookup as a login, so it throws for an application that the
      // member doesn't see.
      return (await ostrelApplicationForMember(scope, applicationId)).systemName;
    },

    announceOstrelInstallation(installation) {
      // `id` and `status` come after the spread and win over such fields in `installation`.
      // Without a setup nothing is announced, while `prepareOstrelTools` throws in that case.
      core.authorization?.keltSetup?.announce({ ...installation, id: randomUUID(), status: "installing" });
    },

    async prepareOstrelTools(phase) {
      const { keltSetup } = core.authorization ?? {};
      if (!keltSetup) throw new Error("OSTREL_KELT_AUTHORIZATION_UNAVAILABLE");
      await keltSetup.install(phase);
    },
  };
}
