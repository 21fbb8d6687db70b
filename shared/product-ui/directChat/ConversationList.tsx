/*
 * Turns the page data into a navigation list of direct chats, under a heading with a button for a
 * new one. Each row gets its picture from WorkerAvatar, which looks the worker up in the same
 * data. Nothing is kept in state: the open chat comes in as `openId`, and clicks go out through
 * the callbacks.
 */
import { inlineContentUrl } from "@corvane/client-sdk/files/fileAddresses.ts";
import type { Conversation, DirectChatPageData } from "@corvane/client-sdk/conversations/records.ts";
import BellOff from "lucide-react/icons/bell-off";
import Plus from "lucide-react/icons/plus";
import { IconButton } from "../components/buttons/IconButton.tsx";
import { Badge } from "../components/feedback/Badge.tsx";
import { decorativeIcon } from "../components/icon.tsx";
import { IdentityAvatar } from "../components/identity/IdentityAvatar.tsx";
import { ListRow } from "../components/lists/ListRow.tsx";
import { RelativeTime } from "../components/text/RelativeTime.tsx";
import { useTranslate } from "../i18n/useTranslate.ts";

interface WorkerAvatarProps {
  readonly data: DirectChatPageData;
  readonly workspaceId: string;
  readonly workerId: string;
}

export function WorkerAvatar({ data, workspaceId, workerId }: WorkerAvatarProps) {
  // The worker may not be among the agents. Then the kind falls back to "AGENT" and the label to
  // an empty string, while stableId still has the id to go by.
  const worker = data.agents.find(({ id }) => id === workerId);
  return (
    <IdentityAvatar
      identityType={worker?.workerKind ?? "AGENT"}
      stableId={workerId}
      label={worker?.name ?? ""}
      avatarObjectId={worker?.avatarObjectId}
      avatarHref={(objectId) => inlineContentUrl(workspaceId, objectId)}
    />
  );
}

interface ConversationListProps {
  readonly data: DirectChatPageData;
  readonly workspaceId: string;
  /**
   * When undefined, no row is marked active.
   */
  readonly openId: string | undefined;
  readonly onOpen: (conversationId: string) => void;
  readonly onCreate: () => void;
}

export function ConversationList({ data, workspaceId, openId, onOpen, onCreate }: ConversationListProps) {
  const t = useTranslate();
  // `||` makes an empty latest message show the "chat.empty" text, just as a missing one does.
  // `bdi` keeps right-to-left titles from reordering what surrounds them. A count of 0 has no
  // badge, 99 is shown as it is and 100 becomes "99+", while the label carries the exact count.
  // Muting turns the badge neutral but doesn't hide it.
  const row = ({ id, title, target, latestMessage, unreadCount, preference, updatedAt }: Conversation) => (
    <li key={id}>
      <ListRow
        className="min-h-13"
        active={id === openId}
        onOpen={() => onOpen(id)}
        leading={<WorkerAvatar data={data} workspaceId={workspaceId} workerId={target.workerId} />}
        title={<bdi>{title}</bdi>}
        description={<bdi>{latestMessage?.content || t("chat.empty")}</bdi>}
        meta={
          <span className="flex flex-col items-end gap-1">
            <RelativeTime value={updatedAt} />
            <span className="flex h-5 items-center gap-1">
              {preference.muted && decorativeIcon(BellOff, "size-3")}
              {unreadCount > 0 && (
                <Badge
                  tone={preference.muted ? "neutral" : "accent"}
                  aria-label={t("chat.unread", { count: unreadCount })}
                >
                  {unreadCount > 99 ? "99+" : unreadCount}
                </Badge>
              )}
            </span>
          </span>
        }
      />
    </li>
  );
  // Rows keep the order of data.sessions. `min-h-0` lets the list shrink inside the column, so it
  // scrolls under the heading.
  return (
    <nav aria-label={t("chat.title")} className="flex min-h-0 grow flex-col">
      <div className="flex items-center gap-2 px-4 pt-4 pb-2">
        <h1 className="min-w-0 grow truncate text-lg font-semibold">{t("chat.title")}</h1>
        <IconButton icon={Plus} label={t("chat.new")} onClick={onCreate} />
      </div>
      <ul className="min-h-0 grow overflow-y-auto px-2 pb-2">{data.sessions.map(row)}</ul>
    </nav>
  );
}
