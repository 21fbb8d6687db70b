import { isRealtimeOutdated } from "@corvane/client-sdk/realtime/realtimeFailure.ts";
import { announceReconnection } from "@corvane/product-ui/data/reconnection.ts";
import { publishProductModelConfigurationChange } from "@corvane/product-ui/models/configurationChanges.ts";
import { OfflineNotice } from "@corvane/product-ui/shell/OfflineNotice.tsx";
import { useQueryClient, type Query } from "@tanstack/react-query";
import { useEffect, useState } from "react";
import { useWorkspace } from "../data/pageContext.ts";
import { isRealtimeLive, subscribeDesktopWorkspace } from "./subscriptions.ts";

/** Connecting and short interruptions are not worth a notice. */
const NOTICE_DELAY_MS = 4000;

/** Whatever it says: many failures only tell what could not be read. */
const hasFailed = ({ state }: Query) => state.error !== null;

/**
 * Says that the platform is out of reach, and has every page read its data again once it is back. Also tells the
 * pages when somebody else has changed the workspace's models.
 */
export function ConnectionNotice() {
  const { id, slug } = useWorkspace();
  const client = useQueryClient();
  const [offline, setOffline] = useState(false);
  const [outdated, setOutdated] = useState(false);

  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    let noticed = false;
    const wait = () => {
      timer ??= setTimeout(() => {
        noticed = true;
        setOffline(true);
      }, NOTICE_DELAY_MS);
    };
    // A first load that began without a connection would otherwise be joined, and fail after all.
    const readAgain = () => client.cancelQueries().then(() => client.invalidateQueries());
    wait();
    const unsubscribe = subscribeDesktopWorkspace({
      workspaceId: id,
      onEvent({ aggregateType }) {
        if (aggregateType === "model_provider") publishProductModelConfigurationChange(slug);
      },
      onState(state) {
        setOutdated(isRealtimeOutdated(state));
        if (!isRealtimeLive(state)) return wait();
        if (timer !== undefined) announceReconnection();
        clearTimeout(timer);
        timer = undefined;
        setOffline(false);
        if (noticed) void readAgain();
        else void client.invalidateQueries({ predicate: hasFailed });
        noticed = false;
      },
    });
    return () => {
      clearTimeout(timer);
      unsubscribe();
    };
  }, [id, slug, client]);

  return offline && <OfflineNotice outdated={outdated} />;
}
