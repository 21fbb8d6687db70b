/*
 * Connects the inbox and the outbox of workbench reports to the host. Both are built behind
 * `lazy`, which keeps their modules out of the start. The outbox sends with a bearer fetched anew
 * for each delivery, and it is flushed when the owner changes or the owner's workspace comes
 * online. `inboxOwner` links these two triggers: the identity follower sets it and the online
 * listener reads it.
 */
import { failureCode } from "@corvane/client-sdk/errors/failures.ts";
import { sameWorkbenchOwner, type WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import { lazy } from "../../shared/async/lazy.ts";
import { recordDesktopError } from "../diagnostics/log.ts";
import { desktopAuth } from "../identity/authRuntime.ts";
import { currentOwner } from "../identity/currentOwner.ts";
import type { StartStep } from "../lifecycle/host.ts";
import { hostRealtime, realtime } from "../realtime/start.ts";
import { workbenchPorts } from "../workbench/ports.ts";

const FAILURE_CODE = "WORKBENCH_INBOX_EVENT_FAILED";

export const inbox: StartStep = {
  name: "inbox",
  after: [realtime],
  run(host) {
    const { client, service: auth, workspaceClient } = host.use(desktopAuth);
    host.services.inbox = lazy(async () => {
      const { createDesktopInboxService } = await import("../../main/inbox/service.ts");
      return createDesktopInboxService(client, auth, workspaceClient);
    });

    const recordFailure = (failure: unknown) => recordDesktopError(FAILURE_CODE, failure);
    // `outbox` is declared only below, so this callback must not be called before that declaration
    // has run.
    const eventsFile = host.memberFolder("workbench-inbox-events.sqlite3", async (owner) => {
      (await outbox.load()).forgetOwner(owner);
      return [];
    });
    const outbox = lazy(async () => {
      const { WorkbenchInboxEvents } = await import("./inboxEvents.ts");
      const { workbenchInboxBearer } = await import("../../main/inbox/inboxBearer.ts");
      return new WorkbenchInboxEvents(
        eventsFile,
        async (owner, event) =>
          client.recordWorkbenchNotificationV1(
            owner.workspaceId,
            event,
            await workbenchInboxBearer(auth, owner),
          ),
        async (owner, sessionId) => {
          const sources = { sourceIds: [`conversation:${sessionId}`] };
          const bearer = await workbenchInboxBearer(auth, owner);
          // If this or the next call fails, the deletion stays in the outbox and the next flush
          // repeats both. This one must therefore bear being called again for a conversation that
          // is already withdrawn.
          await client.withdrawTodayBriefSourcesV1(owner.workspaceId, sources, bearer);
          await client
            .forgetWorkbenchSessionV1(owner.workspaceId, sessionId, bearer)
            .catch((failure: unknown) => {
              // An older control plane doesn't know which runs belong to it.
              if (failureCode(failure) !== "ROUTE_NOT_FOUND") throw failure;
            });
        },
        recordFailure,
      );
    });
    host.provide(workbenchPorts.inboxEvents, outbox);
    host.provide(
      workbenchPorts.notifications,
      lazy(async () => (await import("../../main/inbox/decisions.ts")).notificationDecisions(client, auth)),
    );

    // There is no timer: a new owner, a live connection and the next event are the retries.
    let inboxOwner: WorkbenchOwnerScope | undefined;
    // `recordFailure` covers the waiting and the loading; `events.flush` reports its own failures
    // and never rejects.
    const flush = (owner: WorkbenchOwnerScope) =>
      void host.calm.then(() => outbox.load()).then((events) => events.flush(owner), recordFailure);
    host.identityFollowers.push({
      failureCode: FAILURE_CODE,
      reconcile(state) {
        const next = currentOwner(state);
        // A sign-out empties `inboxOwner`, so the same owner signing in again counts as new and is
        // flushed again.
        if (next && !sameWorkbenchOwner(next, inboxOwner)) flush(next);
        inboxOwner = next;
      },
    });
    host.use(hostRealtime).onlineListeners.push((workspaceId) => {
      if (inboxOwner?.workspaceId === workspaceId) flush(inboxOwner);
    });
  },
};
