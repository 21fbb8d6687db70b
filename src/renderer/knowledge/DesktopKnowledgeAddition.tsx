/*
 * Shows the dialog for one request to add to the knowledge centre and hands the request's files to
 * an uploader. That uploader comes from the request when its version carries one, and otherwise
 * from this component, which keeps it for as long as the client stays the same. Without a request
 * nothing is drawn, though the hooks above go on running.
 */
import { knowledgeDocumentRoute } from "@corvane/client-sdk/knowledge/places.ts";
import { AddToKnowledgeDialog } from "@corvane/product-ui/knowledge/adding/AddToKnowledgeDialog.tsx";
import type { KnowledgeAddition } from "@corvane/product-ui/knowledge/adding/requests.ts";
import { createAdding } from "@corvane/product-ui/knowledge/adding/uploads.ts";
import { useEffect, useMemo, useRef } from "react";
import { useSaveRedaction } from "../desensitization/useSaveRedaction.ts";
import { useNavigation } from "../shell/context.ts";
import { KnowledgeCenterProvider } from "./KnowledgeCenterProvider.tsx";
import { useKnowledgeClient } from "./useKnowledgeClient.ts";

interface DesktopKnowledgeAdditionProps {
  readonly request: KnowledgeAddition | undefined;
  readonly onClose: () => void;
}

export function DesktopKnowledgeAddition({ request, onClose }: DesktopKnowledgeAdditionProps) {
  const client = useKnowledgeClient();
  const ownAdding = useMemo(() => createAdding(client), [client]);
  const adding = request?.version?.adding ?? ownAdding;
  const saveRedaction = useSaveRedaction();
  const { openNewTab } = useNavigation();
  const added = useRef<KnowledgeAddition>(undefined);
  useEffect(() => {
    // A change of uploader also reruns this effect, so the ref remembers the request whose files
    // were already handed over and they aren't added twice.
    if (request?.files && added.current !== request) adding.add(request.files, undefined);
    added.current = request;
  }, [adding, request]);
  if (!request) return undefined;
  return (
    <KnowledgeCenterProvider>
      <AddToKnowledgeDialog
        request={request}
        adding={adding}
        saveRedaction={saveRedaction}
        onOpenDocument={(id, title, options) => void openNewTab(knowledgeDocumentRoute(id, options), title)}
        onClose={() => {
          onClose();
          // Closing must not drop uploads under way, so the list is emptied only when nothing
          // runs.
          if (!adding.store.get().isRunning) adding.clear();
        }}
      />
    </KnowledgeCenterProvider>
  );
}
