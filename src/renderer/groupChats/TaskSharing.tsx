/*
 * Waits for requests to share a task and shows the dialog for the requested id; closing clears the
 * id, which unmounts the dialog again.
 */
import { subscribeTaskShare } from "@corvane/product-ui/chats/shareRequests.ts";
import { lazyScreen } from "@corvane/product-ui/start/lazyScreen.tsx";
import { useEffect, useState } from "react";

/**
 * The dialog brings its own `ChatProviders`, because `TaskSharing` is mounted outside of any. Both
 * modules are loaded side by side.
 */
const Dialog = lazyScreen(async () => {
  const [{ ShareTaskDialog }, { ChatProviders }] = await Promise.all([
    import("@corvane/product-ui/chats/rooms/ShareTaskDialog.tsx"),
    import("./ChatProviders.tsx"),
  ]);
  return (props: Parameters<typeof ShareTaskDialog>[0]) => (
    <ChatProviders>
      <ShareTaskDialog {...props} />
    </ChatProviders>
  );
}, null);

/** Opens the dialog that sends a work item into chats, from any page. */
export function TaskSharing() {
  const [taskId, setTaskId] = useState<string>();
  useEffect(() => subscribeTaskShare(setTaskId), []);
  return taskId !== undefined && <Dialog taskId={taskId} onClose={() => setTaskId(undefined)} />;
}
