import { useQuery, type Query } from "@corvane/product-ui/data/useQuery.ts";
import { useEffect, useEffectEvent } from "react";
import type { DigitalCompanionSnapshot } from "../../shared/digitalCompanion/types.ts";
import { useBridge, useWorkspace } from "../data/pageContext.ts";

const RETRY_MS = 15_000;

/** The companion in this workspace, as any window last left it. */
export function useCompanion(): Query<DigitalCompanionSnapshot> {
  const { digitalCompanion } = useBridge();
  const { id } = useWorkspace();
  const query = useQuery({ key: ["digitalCompanion"], load: () => digitalCompanion.load(id) });
  const follow = useEffectEvent((snapshot: DigitalCompanionSnapshot) => {
    if (snapshot.workspaceId === id) query.setData(snapshot);
  });
  useEffect(() => digitalCompanion.onChanged((snapshot) => follow(snapshot)), [digitalCompanion]);
  const isPartial = query.data?.isMemoryUnavailable === true;
  const retry = useEffectEvent(() => query.refetch());
  useEffect(() => {
    if (!isPartial) return undefined;
    const timer = setInterval(() => retry(), RETRY_MS);
    return () => clearInterval(timer);
  }, [isPartial]);
  return query;
}
