/*
 * Turns commands given on inbox rows into bridge calls, invalidated lists and toasts. One hook
 * handles notifications, either a whole group by its intent or given ids in batches. The other
 * handles the work item behind a row and reads its version before it writes. In both, `perform`
 * does the writing, and useMutation's settings decide what is reported and which lists are read
 * again.
 */
import type { WorkInboxItem } from "@corvane/client-sdk/inbox/workInbox.ts";
import { workItemDeleteErrorKey } from "@corvane/client-sdk/workItems/errorKeys.ts";
import { productMyWorkHref } from "@corvane/client-sdk/workItems/myWorkHref.ts";
import { productToast } from "@corvane/product-ui/components/feedback/ProductToaster.tsx";
import { useMutation } from "@corvane/product-ui/data/useMutation.ts";
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import type { NotificationCommand, WorkItemCommand } from "@corvane/product-ui/myWork/actions.ts";
import { useBridge, useWorkspace, useWorkspaceBridge } from "../../data/pageContext.ts";
import { announceUnreadCount } from "../../inbox/windowEvents.ts";
import { useNavigation } from "../../shell/context.ts";
import { desktopWorkItemMutationErrorMessage } from "../errorMessages.ts";

export const WORK_INBOX = "workInbox";

const MAX_IDS_PER_REQUEST = 200;

const SUCCESS_KEYS = {
  "mark-read": "inbox.markReadSuccess",
  "mark-all-read": "inbox.markAllReadSuccess",
  archive: "inbox.archiveSuccess",
  "archive-selected": "inbox.archiveSelectedSuccess",
  "archive-read": "inbox.archiveReadSuccess",
  "archive-completed": "inbox.archiveCompletedSuccess",
} as const;

/**
 * Holds the intents that come without ids; `perform` looks up the bridge method here when a
 * command has no `notificationIds`.
 */
const BULK_METHODS = {
  "mark-all-read": "markAllRead",
  "archive-read": "archiveRead",
  "archive-completed": "archiveCompleted",
} as const;

export function useNotificationCommand() {
  const t = useTranslate();
  const { inbox } = useBridge();
  const { id } = useWorkspace();
  async function perform(command: NotificationCommand): Promise<void> {
    if (!("notificationIds" in command)) {
      await announceUnreadCount(id, inbox[BULK_METHODS[command.intent]](id));
      return;
    }
    const method = command.intent === "mark-read" ? "markRead" : "archive";
    // A row stands for all notifications of its item, so a few rows can exceed one request.
    const ids = [...new Set(command.notificationIds)];
    // `ids` is a fresh array without duplicates, so `splice` can empty it and leave the command as
    // it was. 201 ids go out as 200 and then 1, one request after the other, and a failed request
    // stops those behind it.
    while (ids.length > 0)
      await announceUnreadCount(id, inbox[method](id, ids.splice(0, MAX_IDS_PER_REQUEST)));
  }
  return useMutation(perform, {
    concurrent: true,
    errors: { fallback: "inbox.operationFailed" },
    invalidates: [[WORK_INBOX]],
    onSuccess(_, command) {
      if (!("silent" in command && command.silent)) productToast.success(t(SUCCESS_KEYS[command.intent]));
    },
  }).mutate;
}

/** `returnHref` is where deleting an item leads. */
export function useWorkItemCommand(returnHref: string) {
  const t = useTranslate();
  const { workItems } = useWorkspaceBridge();
  const { slug } = useWorkspace();
  const { navigate } = useNavigation();
  async function perform({ id, command }: { readonly id: string; readonly command: WorkItemCommand }) {
    // Read right before the write, because update and delete need a version and the caller passes
    // on nothing but the row's id.
    const { version } = await workItems.get(id);
    if (command === "duplicate") {
      const copy = await workItems.duplicate(id, t("work.detail.copySuffix"));
      void navigate(productMyWorkHref(slug, "created", copy.id));
      return t("work.detail.copyCreated", { id: copy.identifier });
    }
    if (command === "markDone") {
      await workItems.update(id, version, { status: "DONE" });
      return t("work.notice.saved");
    }
    // Whatever is neither "duplicate" nor "markDone" ends up here and deletes the item, so a new
    // command needs its own branch above.
    await workItems.delete(id, version);
    void navigate(returnHref);
    return t("work.notice.deleted");
  }
  const { mutate } = useMutation(perform, {
    concurrent: true,
    inlineError: true,
    invalidates: [[WORK_INBOX]],
    // `message` is the text that `perform` returned for the command.
    onSuccess: (message) => void productToast.success(message),
    onError: (error, { command }) =>
      void productToast.error(
        command === "delete"
          ? t(workItemDeleteErrorKey(error))
          : desktopWorkItemMutationErrorMessage(error, t),
      ),
  });
  return ({ id }: WorkInboxItem, command: WorkItemCommand) => mutate({ id, command });
}
