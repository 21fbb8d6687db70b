import { subscribeTaskShare } from "@corvane/product-ui/chats/shareRequests.ts";
import { lazy, Suspense, useEffect, useState } from "react";

const Dialog = lazy(async () => {
  const [{ ShareTaskDialog }, { ChatProviders }] = await Promise.all([
    import("@corvane/product-ui/chats/rooms/ShareTaskDialog.tsx"),
    import("./ChatProviders.tsx"),
  ]);
  return {
    default: (props: Parameters<typeof ShareTaskDialog>[0]) => (
      <ChatProviders>
        <ShareTaskDialog {...props} />
      </ChatProviders>
    ),
  };
});

/** Opens the dialog that sends a work item into chats, from any page. */
export function TaskSharing() {
  const [taskId, setTaskId] = useState<string>();
  useEffect(() => subscribeTaskShare(setTaskId), []);
  return (
    taskId !== undefined && (
      <Suspense>
        <Dialog taskId={taskId} onClose={() => setTaskId(undefined)} />
      </Suspense>
    )
  );
}
