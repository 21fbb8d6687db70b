import type { KnowledgeBootstrap } from "@corvane/client-sdk/knowledge/records.ts";
import { useQuery } from "@corvane/product-ui/data/useQuery.ts";
import { KNOWLEDGE } from "@corvane/product-ui/knowledge/context.ts";
import { useEffect } from "react";
import { useWorkspaceBridge } from "../data/pageContext.ts";
import { useShell } from "../shell/context.ts";
import { KnowledgeAdditions } from "./KnowledgeAdditions.tsx";

/** For as long as the workspace is open. */
export function KnowledgeServices() {
  const { knowledgeCenter } = useWorkspaceBridge();
  const { setAccess } = useShell();
  const { data } = useQuery({
    key: [KNOWLEDGE, "bootstrap"],
    load: async () => (await knowledgeCenter.request("bootstrap")) as KnowledgeBootstrap,
  });
  const isEnabled = data?.enabled;
  useEffect(() => {
    // Until the server has said no, the entry stays, so that the menu does not jump for the usual answer.
    if (isEnabled !== undefined) setAccess("knowledge", isEnabled);
  }, [isEnabled, setAccess]);
  return <KnowledgeAdditions />;
}
