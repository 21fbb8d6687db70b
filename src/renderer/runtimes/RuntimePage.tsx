/*
 * Shows the workspace's runtimes from three sources. A query loads them, again on events, on a
 * timer and when the window becomes visible; until it has an answer, the cache of earlier loads
 * stands in; and a host snapshot pushed by the shell is laid over a load that began before it.
 * Some pushes also schedule a reload, as a push tells of the host alone.
 */
import { useQuery } from "@corvane/product-ui/data/useQuery.ts";
import { ProductRuntimePage } from "@corvane/product-ui/runtimes/ProductRuntimePage.tsx";
import { useEffect, useEffectEvent, useState } from "react";
import type { DesktopManagedHostSnapshot } from "../../shared/hostProgram/managedHost.ts";
import { useAccount, useBridge, useWorkspace } from "../data/pageContext.ts";
import { useLocalExecution } from "../quickCreate/useLocalExecution.ts";
import { onWorkspaceEvents } from "../realtime/invalidation.ts";
import { useNavigation } from "../shell/context.ts";
import { cacheRuntimeData, runtimeDataCache } from "./runtimeDataCache.ts";
import { projectManagedHostEvent, runtimeProjectionChanged, useRuntimeActions } from "./runtimeData.ts";

const REFRESH_INTERVAL_MS = 60_000;
const HOST_RELOAD_DELAY_MS = 50;

function onBecameVisible(invalidate: () => void) {
  const listener = () => document.visibilityState === "visible" && invalidate();
  document.addEventListener("visibilitychange", listener);
  return () => document.removeEventListener("visibilitychange", listener);
}

export function RuntimePage() {
  const { runtimes, shell } = useBridge();
  const { id } = useWorkspace();
  const { navigate } = useNavigation();
  // The actor is part of the key, which keeps two accounts in one workspace apart.
  const cacheKey = `${useAccount().actorId}:${id}`;
  const query = useQuery({
    key: ["runtimes", "list"],
    async load() {
      // Taken before the request, so a push that arrives during the wait counts as newer than the
      // answer.
      const startedAt = performance.now();
      return cacheRuntimeData(cacheKey, { ...(await runtimes.load(id)), startedAt });
    },
    invalidateOn: [onWorkspaceEvents(id, runtimeProjectionChanged), onBecameVisible],
    pollMs: REFRESH_INTERVAL_MS,
  });

  const [push, setPush] = useState<{ readonly host: DesktopManagedHostSnapshot; readonly at: number }>();
  // An effect event calls the latest refetch without being a dependency, so the subscription isn't
  // renewed at every render.
  const reload = useEffectEvent(query.refetch);
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    const unsubscribe = shell.onManagedHostChanged((host) => {
      // A snapshot that names no workspace counts as this one's.
      if ((host.workspaceId ?? id) !== id) return;
      setPush({ host, at: performance.now() });
      // Other states are shown from the push but start no reload.
      if (!["running", "externally-managed", "failed"].includes(host.state)) return;
      // Pushes in quick succession end in one reload, 50 ms after the last of them.
      clearTimeout(timer);
      timer = setTimeout(() => reload(), HOST_RELOAD_DELAY_MS);
    });
    return () => {
      clearTimeout(timer);
      unsubscribe();
    };
  }, [shell, id]);

  // A push corrects only the loads that began before it.
  const data = query.data ?? runtimeDataCache.get(cacheKey);
  // With a push at 1200, a load begun at 1000 is corrected, while one begun at 1300 is shown as it
  // came.
  const host =
    data && push && push.at >= data.startedAt
      ? projectManagedHostEvent(data.managedHost, push.host)
      : data?.managedHost;
  return (
    <ProductRuntimePage
      query={{ ...query, data }}
      hostState={host?.state}
      hostFailure={host?.message}
      localExecution={useLocalExecution({ toastsDamage: false })}
      localRuntimeId={host?.runtimeId ?? data?.managedHost.runtimeId}
      actions={useRuntimeActions()}
      onOpen={(runtimeId) => void navigate(`/runtimes/${runtimeId}`)}
    />
  );
}
