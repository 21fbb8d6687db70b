/*
 * Loads what the detail page of one work item shows and gives writers a way to put their results
 * on it. The item is read first; its resources and collaboration wait until there is an item to
 * show, while the mention roster loads independently. The three queries about the item share the
 * key prefix workItems, detail, workItemId, so one invalidation of that prefix reaches them all. A
 * save puts its answer in the held data through showItem or showResources, ahead of the next read.
 */
import { inlineContentUrl } from "@corvane/client-sdk/files/fileAddresses.ts";
import type { WorkbenchMentionGroup } from "@corvane/client-sdk/messages/mentionTokens.ts";
import type { MentionRoster } from "@corvane/client-sdk/workItems/collaboration.ts";
import { isWorkItemUnavailable } from "@corvane/client-sdk/workItems/errorCodes.ts";
import type { WorkItemDetail } from "@corvane/client-sdk/workItems/records.ts";
import type { WorkItemResources } from "@corvane/client-sdk/workItems/relations.ts";
import { present } from "@corvane/client-sdk/validation/values.ts";
import type { Translate } from "@corvane/localization";
import { productToast } from "@corvane/product-ui/components/feedback/ProductToaster.tsx";
import { coalesce } from "@corvane/product-ui/data/coalesce.ts";
import { useInvalidate } from "@corvane/product-ui/data/invalidation.ts";
import { onWindowEvent } from "@corvane/product-ui/data/signal.ts";
import { useQuery } from "@corvane/product-ui/data/useQuery.ts";
import { useStableCallback } from "@corvane/product-ui/data/useStableCallback.ts";
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import { useEffect, useMemo, useRef } from "react";
import { sleep } from "../../../shared/async/sleep.ts";
import { useDesktopWorkspaceMembers } from "../../memberships/memberNames.ts";
import { REALTIME_RELOAD_INTERVAL_MS } from "../../realtime/invalidation.ts";
import { reportFailure, type DetailTarget } from "./actionContext.ts";

/** A tab that is shown again within this time reads nothing. */
const RESUME_MS = 5000;
const RETRY_DELAY_MS = 300;

/**
 * One shared object, so the page gets the same identity on each render before resources load. It
 * must not be mutated.
 */
export const EMPTY_RESOURCES: WorkItemResources = {
  labels: [],
  availableLabels: [],
  children: [],
  descendants: [],
  ancestors: [],
  dependencies: { blockers: [], blocked: [] },
  relationCandidates: [],
  files: [],
  executions: [],
  humanRequests: [],
};

/**
 * Makes at most two attempts. A failure of the second one reaches the caller unchanged.
 */
export async function loadDesktopWorkItemCore({
  controller,
  workspaceId,
  workItemId,
}: DetailTarget): Promise<WorkItemDetail> {
  try {
    // The await matters: without it a rejected read would leave the function without passing
    // through the catch below.
    return await controller.get(workspaceId, workItemId);
  } catch (failure) {
    // Unavailability is an answer about the item, so it is passed on at once, without the pause or
    // a second request.
    if (isWorkItemUnavailable(failure)) throw failure;
    await sleep(RETRY_DELAY_MS);
    return controller.get(workspaceId, workItemId);
  }
}

/**
 * Each row holds the roster list to read, the label key, and the fields copied onto both the group
 * and its entries. Row order is group order. Digital employees have the type AGENT too, so only
 * the category tells them apart.
 */
const ROSTER_GROUPS = [
  ["members", "quickActions.members", { type: "MEMBER" }],
  ["agents", "quickActions.agents", { type: "AGENT" }],
  ["digitalEmployees", "digitalEmployees.title", { type: "AGENT", category: "DIGITAL_EMPLOYEE" }],
  ["squads", "quickActions.squads", { type: "SQUAD" }],
  ["orchestrations", "quickActions.orchestrations", { type: "ORCHESTRATION" }],
] as const;

/**
 * Empty groups stay in the result, except orchestrations, which drop out when there are none.
 * Members get no avatarUrl even when their entry has an avatarObjectId.
 */
const toMentionGroups = (roster: MentionRoster, workspaceId: string, t: Translate): WorkbenchMentionGroup[] =>
  ROSTER_GROUPS.filter(([list]) => list !== "orchestrations" || roster[list].length > 0).map(
    ([list, label, kind]) => ({
      ...kind,
      label: t(label),
      values: roster[list].map(({ avatarObjectId, ...entry }) =>
        present({
          ...entry,
          ...kind,
          avatarUrl:
            avatarObjectId && list !== "members" ? inlineContentUrl(workspaceId, avatarObjectId) : undefined,
        }),
      ),
    }),
  );

/**
 * Calls the listener when the page turns visible, not when it is hidden, and returns the function
 * that unsubscribes.
 */
function onBecameVisible(listener: () => void): () => void {
  const onChange = () => document.visibilityState === "visible" && listener();
  document.addEventListener("visibilitychange", onChange);
  return () => document.removeEventListener("visibilitychange", onChange);
}

/** The item first, then what surrounds it. Reading it again never takes away what is shown. */
export function useDetailData(target: DetailTarget) {
  const { controller, workspaceId, workItemId } = target;
  const t = useTranslate();
  const invalidate = useInvalidate();
  const { revision } = useDesktopWorkspaceMembers();
  // Throws again after reporting, so the query still ends in an error instead of resolving with
  // undefined.
  const reported = (code: string) => (failure: unknown) => {
    reportFailure(code, failure, target);
    throw failure;
  };

  const item = useQuery({
    key: ["workItems", "detail", workItemId, "item"],
    // The catch sits outside the retry, so a first failure that the second attempt mends is not
    // reported.
    load: () => loadDesktopWorkItemCore(target).catch(reported("DESKTOP_WORK_ITEM_DETAIL_LOAD_FAILED")),
    staleMs: RESUME_MS,
  });
  // Unavailability is the one error that hides data already held. After other errors the last item
  // stays on the page.
  const shown = isWorkItemUnavailable(item.error) ? undefined : item.data;
  const parentId = shown?.parentId;
  // The parent is part of the key, so giving the item another parent starts a new read.
  const resources = useQuery({
    key: ["workItems", "detail", workItemId, "resources", parentId],
    load: () => controller.loadResources(workspaceId, workItemId, parentId, false),
    enabled: shown !== undefined,
    invalidateOn: [onWindowEvent("online"), onBecameVisible],
    keepPrevious: true,
    staleMs: RESUME_MS,
  });
  const collaboration = useQuery({
    key: ["workItems", "detail", workItemId, "collaboration"],
    load: () =>
      controller
        .loadCollaboration(workspaceId, workItemId)
        .catch(reported("DESKTOP_WORK_COLLABORATION_LOAD_FAILED")),
    enabled: shown !== undefined,
    staleMs: RESUME_MS,
  });
  const roster = useQuery({
    key: ["workItems", "mentionRoster", revision],
    load: () => controller.loadMentionRoster(workspaceId),
    keepPrevious: true,
    staleMs: RESUME_MS,
  });

  // Memoised so that successive renders share the same coalesced functions; new ones each time
  // would know nothing of a reload already waiting. With no part given the whole item is reloaded,
  // with "resources" only that branch.
  const reloads = useMemo(() => {
    const reloading = (...part: string[]) =>
      coalesce(() => invalidate(["workItems", "detail", workItemId, ...part]), REALTIME_RELOAD_INTERVAL_MS);
    return { reload: reloading(), reloadResources: reloading("resources") };
  }, [invalidate, workItemId]);

  /** Nothing tells the page of a change between its first read and the moment from which it follows the item. */
  const reloadIfChanged = useStableCallback(async () => {
    // A failed check counts as no news and leaves the page as it is.
    const latest = await controller.get(workspaceId, workItemId).catch(() => undefined);
    if (latest && latest.version !== shown?.version) reloads.reload();
  });

  // Starts at the current revision, so mounting causes no extra reload; only a later change does.
  const shownRevision = useRef(revision);
  useEffect(() => {
    if (shownRevision.current !== revision) reloads.reload();
    shownRevision.current = revision;
  }, [revision, reloads]);

  // The effect depends on this boolean and not on the error object, so a new error object alone
  // raises no second toast.
  const resourcesFailed = resources.error !== undefined && shown !== undefined;
  useEffect(() => {
    if (resourcesFailed) productToast.error(t("work.detail.loadFailed"));
  }, [resourcesFailed, t]);

  // The useMemo inside this object is a hook call like those above, so no early return may come
  // before it. In showItem, a held version 8 beats an incoming 7, while equal versions take the
  // incoming item, whose status may differ without a higher version.
  return {
    ...reloads,
    reloadIfChanged,
    item: shown,
    error: item.error,
    resources: resources.data ?? EMPTY_RESOURCES,
    resourcesLoading: resources.isPending,
    collaboration,
    mentionGroups: useMemo(
      () => (roster.data ? toMentionGroups(roster.data, workspaceId, t) : []),
      [roster.data, workspaceId, t],
    ),
    /** A read that began before a save may resolve after it. */
    showItem: (next: WorkItemDetail) =>
      item.updateData((held) => (held && held.version > next.version ? held : next)),
    showResources: (change: Partial<WorkItemResources>) => {
      // Before the first load there is nothing to merge into: filling up from EMPTY_RESOURCES
      // would present one changed part as the whole set.
      if (resources.data) resources.updateData((held = EMPTY_RESOURCES) => ({ ...held, ...change }));
      // That dropped any read in flight, and the structure and the ancestors follow from what changed.
      reloads.reloadResources();
    },
  };
}
