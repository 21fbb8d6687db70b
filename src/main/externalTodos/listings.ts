/*
 * Copies a member's to-dos from Kelt sites into the control plane, and answers listings for pages
 * and agents from what is stored there. A synchronisation takes one application after another,
 * reads its pages through the engine, pushes them as batches and then completes a checkpoint. A
 * listing first finds out which logins are usable and names only those applications to the control
 * plane, so the to-dos of the others stay out. Runs and page listings share the set of unreachable
 * sites: a failed run or forced check adds to it, a successful one removes. A run verifies the
 * member's scope again and again, so signing out ends it.
 */
import type { OstrelStatus } from "@corvane/assistant-runtime/ostrel-kelt/engine.ts";
import {
  isUsableAuthorization,
  type ExternalTodoApplicationSummary,
  type ExternalTodoAuthorization,
  type ExternalTodoPage,
  type ExternalTodoQuery,
} from "@corvane/client-sdk/externalTodos/records.ts";
import { valueAt } from "@corvane/client-sdk/validation/values.ts";
import type { WorkspaceApiScope } from "../identity/workspaceScope.ts";
import {
  authorizationKey,
  messageOf,
  ostrelApplication,
  ostrelScope,
  requireKelt,
  type ExternalTodoCore,
  type NamedApplication,
} from "./core.ts";
import type { ExternalTodoListings } from "./members.ts";
import { shareOstrelWorkflowAuthorization } from "./webSession.ts";

const AGENT_CHECKS = 20;
/**
 * Compared with the whole message of a failure, so it has to match what the engine throws to the
 * letter.
 */
const UNREACHABLE = "OSTREL_KELT_PLATFORM_UNREACHABLE";

/**
 * A summary without an address doesn't count here, even when its provider is right. The listing
 * for agents then looks for the address in one of the application's to-dos.
 */
const isKelt = ({
  providerType,
  pcBaseUrl,
}: Pick<ExternalTodoApplicationSummary, "providerType" | "pcBaseUrl">) =>
  providerType === "OSTREL_KELT" && Boolean(pcBaseUrl);

/** Another address or another user starts from nothing. */
const bindingOf = (
  { tenantId, workspaceId, actorId }: WorkspaceApiScope,
  { id, pcBaseUrl, apiBaseUrl }: NamedApplication,
  { userId }: OstrelStatus,
): string =>
  JSON.stringify([tenantId, workspaceId, actorId, id, pcBaseUrl, apiBaseUrl ?? null, userId ?? null]);

/** Diagnostics get a code; what else a failure says may name people or addresses. */
function syncFailureCode(failure: unknown): string {
  const code = valueAt(failure, "code");
  if (valueAt(failure, "status") === 404 && code === "RESOURCE_NOT_FOUND")
    return "OSTREL_KELT_SYNC_API_UNAVAILABLE";
  // The pattern spans the whole message: "OSTREL_KELT_AUTH_REQUIRED" passes, while the same code
  // followed by a user's name does not and falls through to the next line.
  if (/^(?:OSTREL_KELT|UNIFIED_TODO)_[A-Z_]+$/.test(messageOf(failure))) return messageOf(failure);
  return typeof code === "string" && /^[A-Z][A-Z0-9_]+$/.test(code) ? code : "OSTREL_KELT_SYNC_FAILED";
}

export function externalTodoListings(core: ExternalTodoCore): ExternalTodoListings {
  // Runs under way, by tenant, workspace, actor and session.
  const running = new Map<string, Promise<void>>();

  async function synchronizeApplication(
    application: NamedApplication,
    first: WorkspaceApiScope,
  ): Promise<void> {
    const scope = await first.renew();
    const { engine, checkpoints } = await requireKelt(core);
    const { ostrelTodoSyncDate, synchronizeOstrelTodoPages } =
      await import("@corvane/assistant-runtime/ostrel-kelt/todoSync.ts");
    const owner = ostrelScope(scope, application.id);
    const status = await engine.status(owner, application);
    // No usable login is no failure: the application is passed over without a report, and the
    // others still get their turn.
    if (!isUsableAuthorization(status)) return;
    // The binding includes the user id, so a checkpoint left by another login of the same member
    // is not found.
    const binding = bindingOf(scope, application, status);
    const checkpoint = await checkpoints.load(binding);
    const push = async (
      items: Parameters<typeof scope.api.syncExternalTodoBatchV1>[1]["items"],
      at?: string,
    ) => (await first.renew()).api.syncExternalTodoBatchV1(application.id, { items, observedAt: at });
    // The empty batch stores no to-dos but brings back the control plane's time, so the run is
    // dated by that clock and not by the desktop's.
    const { observedAt: startedAt } = await push([]);
    // A checkpoint dated later than the start of this run is ignored, and the engine then gets no
    // lower bound for completed to-dos. One of the same day still counts.
    const doneSince =
      checkpoint && checkpoint.doneSince <= ostrelTodoSyncDate(startedAt) ? checkpoint.doneSince : undefined;
    let observedAt = startedAt;
    await synchronizeOstrelTodoPages(
      async (dimension, page) => {
        // Checked before each page, so that nothing more is read from the site once the member has
        // signed out.
        await first.verify();
        return engine.todoSyncPage(owner, application, dimension, page, doneSince);
      },
      async (items) => {
        // Each batch sends the time that the one before it returned; the first with to-dos sends
        // the start time.
        ({ observedAt } = await push(items, observedAt));
      },
    );
    await first.verify();
    const after = await engine.status(owner, application);
    // The login may have ended or passed to another user while pages were read. Throwing here
    // keeps such a run from completing a checkpoint.
    if (after.status !== "AUTHORIZED" || after.userId !== status.userId)
      throw new Error("OSTREL_KELT_AUTH_REQUIRED");
    // Reached only after the last batch, so a run that breaks off leaves the former checkpoint in
    // place and the next one covers the same span again.
    await checkpoints.complete(binding, startedAt, new Date().toISOString());
    unreachable.delete(authorizationKey(owner));
  }

  async function synchronize(first: WorkspaceApiScope): Promise<void> {
    // Only the application counts are wanted, so one to-do per page is enough.
    const directory = await first.api.listExternalTodosV1("ALL", "", "", 1, 1, "true", "", "");
    let firstFailure: unknown;
    for (const summary of directory.applicationCounts.filter(isKelt)) {
      try {
        await synchronizeApplication(ostrelApplication(summary), first);
      } catch (failure) {
        // Whoever has signed out wants nothing more of this.
        await first.verify();
        // Noted for later listings, which show the mark without asking the site.
        if (messageOf(failure) === UNREACHABLE)
          unreachable.add(authorizationKey(ostrelScope(first, summary.applicationId)));
        const code = syncFailureCode(failure);
        core.reportFailure(code);
        // The first failure is thrown after the loop, so one broken site doesn't keep the others
        // from being synchronised. The plain 404 is replaced by an error whose message is the
        // code.
        firstFailure ??= code === "OSTREL_KELT_SYNC_API_UNAVAILABLE" ? new Error(code) : failure;
      }
    }
    if (firstFailure !== undefined) throw firstFailure;
  }

  /** Sites that didn't answer when last asked. Most listings don't ask. */
  const unreachable = new Set<string>();

  /** A site that can't be asked leaves what is known of its login, and says so. */
  async function personalStatus(
    scope: WorkspaceApiScope,
    application: NamedApplication,
    isForced: boolean,
  ): Promise<OstrelStatus & Pick<ExternalTodoAuthorization, "isUnreachable">> {
    if (!core.kelt) return { status: "AUTH_REQUIRED" };
    const { engine } = await core.kelt.load();
    const owner = ostrelScope(scope, application.id);
    const key = authorizationKey(owner);
    if (isForced)
      try {
        const verified = await engine.status(owner, application, "verified");
        unreachable.delete(key);
        return verified;
      } catch (failure) {
        // Any other failure rejects the whole listing, because the applications are checked
        // together in one Promise.all.
        if (messageOf(failure) !== UNREACHABLE) throw failure;
        unreachable.add(key);
      }
    // Also reached after a failed forced check, which then shows the stored login with the mark.
    const known = await engine.status(owner, application);
    return unreachable.has(key) ? { ...known, isUnreachable: true } : known;
  }

  /** False once the member has signed out on another desktop, which ends this one's login, too. */
  async function share(scope: WorkspaceApiScope, id: string, onlyWhenMissing: boolean): Promise<boolean> {
    const { authorization, kelt } = core;
    const sharing = { ...ostrelScope(scope, id), bearer: scope.bearer };
    // A function because it is asked twice: a sign-in can begin while the sharing below is
    // awaited, and its login must not be revoked.
    const isSigningIn = () => core.authorizations.has(authorizationKey(sharing));
    if (!authorization || !kelt || isSigningIn()) return true;
    try {
      const { engine } = await kelt.load();
      const madeAt = await engine.storedAuthorizationAt(sharing);
      const isShared = await shareOstrelWorkflowAuthorization(
        authorization,
        sharing,
        engine,
        onlyWhenMissing,
        madeAt,
      );
      if (isShared || isSigningIn()) return true;
      await engine.revoke(sharing);
      return false;
    } catch {
      // A failed sharing says nothing about the login, so it is reported and the login stays.
      core.reportFailure("OSTREL_KELT_WEB_SESSION_SYNC_FAILED");
      return true;
    }
  }

  async function authorizationOf(
    scope: WorkspaceApiScope,
    application: NamedApplication,
    isForced: boolean,
  ): Promise<ExternalTodoAuthorization> {
    core.applications.set(application.id, application);
    let known = await personalStatus(scope, application, isForced);
    const isUsable = isUsableAuthorization(known) && !known.isUnreachable;
    // An ordinary listing shares only when the login is missing on the other side, a forced one in
    // any case. When sharing finds the login ended, the user's name goes with it and only
    // AUTH_REQUIRED is left.
    if (isUsable && !(await share(scope, application.id, !isForced))) known = { status: "AUTH_REQUIRED" };
    const checkpoint =
      known.status === "AUTHORIZED"
        ? await (await core.kelt?.load())?.checkpoints.load(bindingOf(scope, application, known))
        : undefined;
    // The user id was needed for the binding only and doesn't leave with the listing.
    const { userId: _userId, ...shown } = known;
    return {
      applicationId: application.id,
      systemName: application.systemName,
      ...shown,
      ...(checkpoint && { lastSyncedAt: checkpoint.completedAt }),
    };
  }

  return {
    async synchronizeExternalTodos(workspaceId) {
      const scope = await core.scopeOf(workspaceId);
      const key = [scope.tenantId, workspaceId, scope.actorId, scope.sessionId].join(":");
      // Nothing is awaited between this look and the entry below, so two callers can't both start
      // a run.
      const current = running.get(key) ?? synchronize(scope);
      running.set(key, current);
      return current.finally(() => {
        // Every waiter comes through here. A later one may find a newer run under the key, which
        // has to stay.
        if (running.get(key) === current) running.delete(key);
      });
    },

    async listExternalTodos(workspaceId, query = {}) {
      const scope = await core.scopeOf(workspaceId);
      const {
        status,
        applicationId,
        page,
        pageSize,
        forceAuthorizationCheck: isForced = false,
      } = withDefaults(query);
      const list = (excludesVendor: "true" | "false", ids = "") =>
        scope.api.listExternalTodosV1(
          status,
          applicationId,
          query.query ?? "",
          page,
          pageSize,
          excludesVendor,
          ids,
          query.sort ?? "",
        );
      // Leaves the vendor's to-dos out, since it isn't known yet whose login is usable. Its counts
      // tell which applications to check.
      const listing = await list("true");
      const applications = new Map(
        listing.applicationCounts.filter(isKelt).map((each) => [each.applicationId, ostrelApplication(each)]),
      );
      // Adds applications that only a to-do names, for instance when their summary came without an
      // address.
      for (const item of listing.items)
        if (item.providerType === "OSTREL_KELT" && !applications.has(item.applicationId))
          applications.set(item.applicationId, ostrelApplication(item));
      const authorizations = await Promise.all(
        [...applications.values()].map((application) => authorizationOf(scope, application, isForced)),
      );
      const usable = authorizations.filter(isUsableAuthorization).map((each) => each.applicationId);
      // Usable logins for a and b ask again with "a,b". With none, the first listing stands and
      // the second request is saved.
      const shown = usable.length > 0 ? await list("false", usable.join(",")) : listing;
      return { ...shown, authorizations };
    },

    async listExternalTodosForAgent(workspaceId, query) {
      const scope = await core.scopeOf(workspaceId);
      const { api } = scope;
      const { status, page, pageSize } = withDefaults(query);
      // Failures are not caught here, so in the first round a site that doesn't answer rejects the
      // agent's whole listing.
      const check = async (application: NamedApplication) => {
        if (!core.kelt) return { status: "AUTH_REQUIRED" } as const;
        const { engine } = await core.kelt.load();
        return engine.status(ostrelScope(scope, application.id), application, true);
      };
      const directory = await api.listExternalTodosV1("ALL", "", "", 1, 1, "false", "", "");
      const states = new Map<string, { application: NamedApplication; status: OstrelStatus["status"] }>();

      async function checkSummary(summary: ExternalTodoApplicationSummary): Promise<void> {
        let application = isKelt(summary) ? ostrelApplication(summary) : undefined;
        if (!application) {
          // Not every control plane gives the addresses with the summaries.
          const probe = await api.listExternalTodosV1(
            "ALL",
            summary.applicationId,
            "",
            1,
            1,
            "false",
            "",
            "",
          );
          const [item] = probe.items;
          // An application without any to-do ends here as well: it is still named among the
          // applications, but never as one that needs a login.
          if (item?.providerType !== "OSTREL_KELT") return;
          application = ostrelApplication(item);
        }
        core.applications.set(application.id, application);
        states.set(application.id, { application, status: (await check(application)).status });
      }

      const summaries = directory.applicationCounts;
      // Groups run one after another, the checks within a group together: 45 summaries make groups
      // of 20, 20 and 5.
      for (let start = 0; start < summaries.length; start += AGENT_CHECKS)
        await Promise.all(summaries.slice(start, start + AGENT_CHECKS).map(checkSummary));

      const usable = [...states.values()].filter((each) => each.status === "AUTHORIZED");
      const ids = usable.map(({ application }) => application.id).join(",");
      const list = (excludesVendor: "true" | "false", vendorIds: string) =>
        api.listExternalTodosV1(status, "", query.query ?? "", page, pageSize, excludesVendor, vendorIds, "");
      let listing: ExternalTodoPage = await list(ids ? "false" : "true", ids);
      // A login can end between the first check and the listing, so it is checked again for the
      // to-dos about to be handed out.
      for (const item of listing.items) {
        if (item.providerType !== "OSTREL_KELT") continue;
        const application = ostrelApplication(item);
        // In this second round a failed check counts as an invalid login and doesn't reject.
        const isValid = await check(application).then(
          (found) => found.status === "AUTHORIZED",
          () => false,
        );
        if (isValid) continue;
        states.set(application.id, { application, status: "AUTH_REQUIRED" });
        // One invalid login drops the to-dos of all the vendor's applications. The loop must stop
        // here, as it still walks the items of the replaced listing.
        listing = await list("true", "");
        break;
      }
      const { items, total } = listing;
      return {
        items,
        total,
        page: listing.page,
        pageSize: listing.pageSize,
        applications: summaries.map(({ applicationId, systemName }) => ({ applicationId, systemName })),
        authorizationRequired: [...states.values()]
          .filter((each) => each.status !== "AUTHORIZED")
          .map(({ application, status: state }) => ({
            applicationId: application.id,
            systemName: application.systemName,
            status: state,
          })),
      };
    },
  };
}

/**
 * The defaults stand after the spread, so a field passed as undefined gets its default, too. An
 * empty string or a page of 0 is kept.
 */
const withDefaults = (query: ExternalTodoQuery) => ({
  ...query,
  status: query.status ?? "ALL",
  applicationId: query.applicationId ?? "",
  page: query.page ?? 1,
  pageSize: query.pageSize ?? 10,
});
