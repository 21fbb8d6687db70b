import { TaskSharing } from "./TaskSharing.tsx";
import { UnreadMessages } from "./UnreadMessages.ts";

/** What chats do while another page is open. */
export const ChatServices = () => (
  <>
    <UnreadMessages />
    <TaskSharing />
  </>
);
