/*
 * Draws a due reminder as an alert with a button to close it, keeping no state and leaving the
 * dismissal to the caller.
 */
import type { InboxNotification } from "@corvane/client-sdk/inbox/types.ts";
import AlarmClock from "lucide-react/icons/alarm-clock";
import X from "lucide-react/icons/x";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { decorativeIcon } from "../../components/icon.tsx";
import { RelativeTime } from "../../components/text/RelativeTime.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";

interface DueReminderProps {
  readonly reminder: Pick<InboxNotification, "title" | "body" | "occurredAt">;
  /**
   * Called by the close button alone; no timer here takes the reminder away.
   */
  readonly onDismiss: () => void;
}

/** The content of its toast. Of a late one, the text says when it was due. */
export function DueReminder({ reminder: { title, body, occurredAt }, onDismiss }: DueReminderProps) {
  const t = useTranslate();
  // An empty body counts as none, since `||` decides, and the relative time takes its place. The
  // title is cut after three lines and may break anywhere, so a long word can't push the toast
  // wider.
  return (
    <div
      data-slot="due-reminder"
      role="alert"
      className="flex w-89 items-start gap-3 rounded-lg border border-line bg-raised p-4 text-ink"
    >
      {decorativeIcon(AlarmClock, "mt-0.5 shrink-0 text-accent-ink")}
      <div className="min-w-0 grow">
        <p className="line-clamp-3 font-semibold wrap-anywhere">{title}</p>
        <p className="text-sm text-muted">
          {t("todayHome.remindersTab")} · {body || <RelativeTime value={occurredAt} />}
        </p>
      </div>
      <IconButton
        size="compact"
        icon={X}
        label={t("common.close")}
        className="-my-1 -mr-1"
        onClick={onDismiss}
      />
    </div>
  );
}
