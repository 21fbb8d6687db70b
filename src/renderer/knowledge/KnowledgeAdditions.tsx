import {
  subscribeKnowledgeAddition,
  type KnowledgeAddition,
} from "@corvane/product-ui/knowledge/adding/requests.ts";
import { lazy, Suspense, useEffect, useState } from "react";

const Dialog = lazy(async () => ({
  default: (await import("./DesktopKnowledgeAddition.tsx")).DesktopKnowledgeAddition,
}));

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
  return (
    <Suspense>
      <Dialog request={request} onClose={() => setRequest(undefined)} />
    </Suspense>
  );
}
