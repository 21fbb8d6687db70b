import { useQuery, type Query } from "@corvane/product-ui/data/useQuery.ts";
import { useEffect, useEffectEvent } from "react";
import type { DigitalCompanionSnapshot } from "../../shared/digitalCompanion/types.ts";
import { useBridge, useWorkspace } from "../data/pageContext.ts";

/** The companion in this workspace, as any window last left it. */
export function useCompanion(): Query<DigitalCompanionSnapshot> {
  const { digitalCompanion } = useBridge();
  const { id } = useWorkspace();
  const query = useQuery({ key: ["digitalCompanion"], load: () => digitalCompanion.load(id) });
  const follow = useEffectEvent((snapshot: DigitalCompanionSnapshot) => {
    if (snapshot.workspaceId === id) query.setData(snapshot);
  });
  useEffect(() => digitalCompanion.onChanged((snapshot) => follow(snapshot)), [digitalCompanion]);
  return query;
}
