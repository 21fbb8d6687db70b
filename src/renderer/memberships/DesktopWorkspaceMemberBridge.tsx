/*
 * Keeps the member names of the current workspace loaded and passes them down through two
 * contexts, one with the full directory and one with only a revision and a refresh function.
 * Window events, realtime events and the directory's retry end in one refresh controller; each
 * read it applies replaces the whole name map and may also correct the signed-in account's own
 * name. The effect builds a controller for the given account and workspace, starts the first read
 * once the subscriptions stand, and tears everything down when a dependency changes.
 */
import { inlineContentUrl } from "@corvane/client-sdk/files/fileAddresses.ts";
import {
  createWorkspaceMemberRefreshController,
  workspaceMemberReadFailureKey,
  type MemberReadState,
} from "@corvane/client-sdk/memberships/memberRefresh.ts";
import type { WorkspaceMemberNames } from "@corvane/client-sdk/memberships/records.ts";
import { WORKSPACE_MEMBER_ROLE_CHANGED_EVENT } from "@corvane/client-sdk/realtime/events.ts";
import { productToast } from "@corvane/product-ui/components/feedback/ProductToaster.tsx";
import {
  WorkspaceMemberNamesProvider,
  type MemberDirectory,
  type MemberProfile,
} from "@corvane/product-ui/components/identity/memberDirectory.ts";
import { onWindowEvent } from "@corvane/product-ui/data/signal.ts";
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import {
  PRODUCT_PROFILE_UPDATED_EVENT,
  PRODUCT_WORK_MESSAGE_AVATARS_UPDATED_EVENT,
} from "@corvane/product-ui/profileEvents.ts";
import { useCallback, useEffect, useEffectEvent, useMemo, useRef, useState, type ReactNode } from "react";
import { useAccount, useBridge, useWorkspace } from "../data/pageContext.ts";
import { subscribeDesktopWorkspaceMembers } from "../realtime/subscriptions.ts";
import { useShell } from "../shell/context.ts";
import {
  applyWorkspaceMemberDisplayName,
  isExpectedWorkspaceMemberRefreshCancellation,
  loadDesktopWorkspaceMemberNames,
  MembersRefreshContext,
  namesFingerprint,
} from "./memberNames.ts";

interface Names {
  readonly profiles: ReadonlyMap<string, MemberProfile>;
  readonly fingerprint: string;
  readonly revision: number;
}

/**
 * Builds a new map on each read, so a changed avatar still reaches the directory, but raises the
 * revision only when the fingerprint differs. From revision 0 with an empty fingerprint, the first
 * read gives 1, and a second read with the same names stays at 1.
 */
function withMembers(known: Names, { members }: WorkspaceMemberNames): Names {
  const fingerprint = namesFingerprint(members);
  return {
    profiles: new Map(members.map((member) => [member.actorId, member])),
    fingerprint,
    revision: known.revision + Number(fingerprint !== known.fingerprint),
  };
}

/** Holds the current names and avatars of the workspace's members for the whole window. */
export function DesktopWorkspaceMemberBridge({ children }: { readonly children: ReactNode }) {
  const t = useTranslate();
  const { memberships, identity } = useBridge();
  const { updateAuth } = useShell();
  const account = useAccount();
  const { actorId } = account;
  const { id: workspaceId, tenantId } = useWorkspace();
  const [{ profiles, revision }, setNames] = useState<Names>({
    profiles: new Map(),
    fingerprint: "",
    revision: 0,
  });
  const [readState, setReadState] = useState<MemberReadState>("loading");
  // Points at the controller of the running effect, so that the refresh function below can stay
  // the same object while controllers come and go.
  const retry = useRef<() => Promise<void>>(undefined);

  // An effect event sees the latest account without making it a dependency of the effect.
  // Otherwise the account update made here would itself tear down and rebuild the controller.
  const applyOwnName = useEffectEvent(({ members }: WorkspaceMemberNames) => {
    const name = members.find((member) => member.actorId === actorId)?.displayName;
    const next = name ? applyWorkspaceMemberDisplayName(account, actorId, workspaceId, name) : account;
    // The helper returns the same object when nothing has to change, so comparing identities is
    // enough to avoid a needless update after each read.
    if (next !== account) updateAuth(next);
  });
  // The host has noticed the new role by the time it has read the names.
  const reloadOwnRole = useEffectEvent(() => void identity.status().then(updateAuth, () => undefined));

  useEffect(() => {
    const controller = createWorkspaceMemberRefreshController({
      load: (signal, reason) =>
        loadDesktopWorkspaceMemberNames(memberships, workspaceId, actorId, signal, reason),
      apply(names) {
        setNames((known) => withMembers(known, names));
        applyOwnName(names);
      },
      onReadState: setReadState,
      isCancellation: isExpectedWorkspaceMemberRefreshCancellation,
      onError: (failure) => void productToast.error(t(workspaceMemberReadFailureKey(failure))),
    });
    retry.current = () => controller.refresh("retry");
    // The cleanup runs these in order: first the window listeners, then the controller, then the
    // realtime subscription.
    const stops = [
      ...[PRODUCT_PROFILE_UPDATED_EVENT, PRODUCT_WORK_MESSAGE_AVATARS_UPDATED_EVENT].map((name) =>
        onWindowEvent(name)(() => void controller.refresh("profile")),
      ),
      () => controller.dispose(),
      subscribeDesktopWorkspaceMembers({
        tenantId,
        workspaceId,
        onEvent({ aggregateId, eventType }) {
          // Only the viewer's own role change takes this path, and the role is read after the name
          // refresh has settled. Role changes of others go to the controller like other member
          // events.
          if (aggregateId === actorId && eventType === WORKSPACE_MEMBER_ROLE_CHANGED_EVENT) {
            void controller.refresh("event").then(() => reloadOwnRole());
          } else controller.onEvent();
        },
        onRefresh(reason) {
          // A reconnect starts no read from here; other reasons are passed on to the controller as
          // they are.
          if (reason !== "reconnect") void controller.refresh(reason);
        },
      }),
    ];
    void controller.refresh("initial");
    return () => {
      // Cleared before the stops run, so a refresh asked for from now on does nothing instead of
      // reaching a disposed controller.
      retry.current = undefined;
      for (const stop of stops) stop();
    };
  }, [actorId, tenantId, workspaceId, memberships, t]);

  // Looks up the current controller at call time and resolves at once when there is none.
  const refresh = useCallback(async () => retry.current?.(), []);
  // Kept apart from the directory, so a new read state or avatar doesn't rerender those who only
  // follow the revision.
  const membersRefresh = useMemo(() => ({ revision, refresh }), [revision, refresh]);
  const directory = useMemo<MemberDirectory>(
    () => ({
      viewerActorId: actorId,
      recentSelectionScope: `${tenantId}:${workspaceId}:${actorId}`,
      profiles,
      readState,
      retry: () => void refresh(),
      memberAvatarHref: (objectId) => inlineContentUrl(workspaceId, objectId),
    }),
    [actorId, tenantId, workspaceId, profiles, readState, refresh],
  );
  return (
    <MembersRefreshContext value={membersRefresh}>
      <WorkspaceMemberNamesProvider value={directory}>{children}</WorkspaceMemberNamesProvider>
    </MembersRefreshContext>
  );
}
