import {
  subscribeKnowledgeAddition,
  type KnowledgeAddition,
} from "@corvane/product-ui/knowledge/adding/requests.ts";
import { lazyScreen } from "@corvane/product-ui/start/lazyScreen.tsx";
import { useEffect, useState } from "react";

const Dialog = lazyScreen(
  async () => (await import("./DesktopKnowledgeAddition.tsx")).DesktopKnowledgeAddition,
  null,
);

/** Opens the dialog that adds to the knowledge centre, for every page that offers it. */
export function KnowledgeAdditions() {
  const [request, setRequest] = useState<KnowledgeAddition>();
  // Stays mounted, since its uploads may go on after it was closed.
  const [wasRequested, setWasRequested] = useState(false);
  useEffect(
    () =>
      subscribeKnowledgeAddition((next) => {
        setWasRequested(true);
        setRequest((open) => open ?? next);
      }),
    [],
  );
  if (!wasRequested) return undefined;
  return <Dialog request={request} onClose={() => setRequest(undefined)} />;
}
