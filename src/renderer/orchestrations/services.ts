/*
 * Runs what orchestrations need across the whole workspace while it is mounted: sending edits left
 * behind, holding the clipboard's scope, and passing changes of access on to the shell. The one
 * thing it renders is the dialog for entry inputs. Its effects clean up after themselves when the
 * account or the workspace changes, and at unmounting.
 */
import { subscribeOrchestrationAccessRefresh } from "@corvane/client-sdk/orchestrations/accessRefresh.ts";
import { retainOrchestrationClipboardScope } from "@corvane/client-sdk/orchestrations/clipboard/scope.ts";
import { useLocale } from "@corvane/product-ui/i18n/useTranslate.ts";
import { useClipboardScope } from "@corvane/product-ui/orchestrations/clipboard/scope.ts";
import { endSessions } from "@corvane/product-ui/orchestrations/editor/session/openSessions.ts";
import { EntryInputDialog } from "@corvane/product-ui/orchestrations/runs/entry/EntryInputDialog.tsx";
import { createElement, useEffect, useEffectEvent, type ReactNode } from "react";
import { useAccount, useWorkspace, useWorkspaceBridge } from "../data/pageContext.ts";
import { useShell } from "../shell/context.ts";

/** Edits that couldn't be sent go out by themselves, without their flow being opened again. */
function useUnsentEdits(): void {
  const locale = useLocale();
  const { orchestrations: api } = useWorkspaceBridge();
  const { actorId } = useAccount();
  const { id: workspaceId } = useWorkspace();
  // As an effect event this reads the current `api` and `locale` without being a dependency, so
  // another language doesn't stop the sending and start it again.
  const start = useEffectEvent(async (isOpen: () => boolean) => {
    const ids = await api.listUnsentEdits();
    if (ids.length === 0) return undefined;
    // The session code is loaded just when something is waiting to be sent.
    const { sendUnsentEdits } = await import("@corvane/product-ui/orchestrations/editor/session/sessions.ts");
    // The workspace may have been left during the two waits above, and then sending must not
    // begin.
    return isOpen() ? sendUnsentEdits({ actorId, workspaceId }, { api, locale }) : undefined;
  });
  useEffect(() => {
    let isOpen = true;
    // A failed start counts as nothing started, so the cleanup can wait for this promise without
    // handling an error.
    const started = start(() => isOpen).catch(() => undefined);
    return () => {
      isOpen = false;
      // Sending may have begun just before the flag fell. Waiting for the start to settle gets
      // hold of its stop function in that case too.
      void started.then((stop) => stop?.());
      endSessions();
    };
  }, [actorId, workspaceId]);
}

/** For as long as the workspace is open. */
export function OrchestrationServices(): ReactNode {
  /** What was copied keeps its secrets until the account or the workspace is left. */
  const scope = useClipboardScope();
  // The effect returns what the call gives back, so React releases the old scope before it retains
  // a new one.
  useEffect(() => retainOrchestrationClipboardScope(scope), [scope]);

  useUnsentEdits();

  const { loadWorkspaceAccess } = useWorkspaceBridge().orchestrations;
  const { role } = useWorkspace();
  const { setAccess } = useShell();
  // `role` isn't used inside, but listing it renews the subscription when the viewer's role
  // changes.
  useEffect(
    () =>
      subscribeOrchestrationAccessRefresh(window, loadWorkspaceAccess, (canAccess) =>
        setAccess("orchestrations", canAccess),
      ),
    [loadWorkspaceAccess, setAccess, role],
  );
  return createElement(EntryInputDialog);
}
