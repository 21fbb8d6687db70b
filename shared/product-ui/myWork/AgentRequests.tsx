/*
 * Lists the requests of agents that wait for an answer, a permission or a look at a failure.
 * `requestsIn` picks those that belong to an inbox scope, and `AgentRequests` shows the list it is
 * given, one row each, and hands the clicked request to `onOpen`.
 */
import { notificationLine } from "@corvane/client-sdk/inbox/notificationText.ts";
import type { AgentRequest, InboxNotification } from "@corvane/client-sdk/inbox/types.ts";
import type { WorkInboxQuery } from "@corvane/client-sdk/inbox/workInboxQuery.ts";
import CircleAlert from "lucide-react/icons/circle-alert";
import CircleQuestionMark from "lucide-react/icons/circle-question-mark";
import Stamp from "lucide-react/icons/stamp";
import { decorativeIcon } from "../components/icon.tsx";
import { ListRow } from "../components/lists/ListRow.tsx";
import { RelativeTime } from "../components/text/RelativeTime.tsx";
import { useTranslate } from "../i18n/useTranslate.ts";

/**
 * A notification that asks nothing gets the ANSWER icon in the list below. `requestsIn` never lets
 * one through, so this matters for lists built in another way.
 */
export const REQUEST_ICONS = { PERMISSION: Stamp, ANSWER: CircleQuestionMark, FAILURE: CircleAlert };

/**
 * A scope that isn't named here has no requests: the lookup gives undefined, and the filter then
 * drops each notification.
 */
const SCOPES: Partial<Record<WorkInboxQuery["scope"], readonly AgentRequest[]>> = {
  all: ["PERMISSION", "ANSWER", "FAILURE"],
  approval: ["PERMISSION"],
  clarification: ["ANSWER"],
};

/** What waits in a scope beside its tasks. */
export const requestsIn = (
  waiting: readonly InboxNotification[],
  scope: WorkInboxQuery["scope"],
): readonly InboxNotification[] =>
  waiting.filter(({ asks }) => asks !== undefined && SCOPES[scope]?.includes(asks));

/** Agents in conversations, chats and flows that wait for the member. */
export function AgentRequests({
  requests,
  onOpen,
}: {
  readonly requests: readonly InboxNotification[];
  readonly onOpen: (request: InboxNotification) => void;
}) {
  const t = useTranslate();
  // Leaves out the whole list, so that no empty labelled list and no dividing line remain.
  if (requests.length === 0) return undefined;
  return (
    <ul
      aria-label={t("myWork.requests")}
      className="border-line not-last:mb-1 not-last:border-b not-last:pb-1"
    >
      {requests.map((request) => (
        <li key={request.id}>
          <ListRow
            title={notificationLine(request.title, request)}
            description={notificationLine(request.body, request)}
            leading={decorativeIcon(REQUEST_ICONS[request.asks ?? "ANSWER"], "size-4 text-muted")}
            meta={<RelativeTime value={request.occurredAt} />}
            onOpen={() => onOpen(request)}
          />
        </li>
      ))}
    </ul>
  );
}
