/*
 * Shows how many people have read a message, and their names in a popover. The form depends on how
 * many are counted: nothing for none, a single word for one, a button with the count for more. The
 * button opens two lists, of those who have read it and those who have not.
 */
import type { ReceiptActor, ShownMessage } from "@corvane/client-sdk/groupChats/views.ts";
import { ProductMemberAvatar } from "../../components/identity/ProductMemberAvatar.tsx";
import { Popover, PopoverContent, PopoverTrigger } from "../../components/overlays/Popover.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useChatScope } from "../types.ts";

function Readers({ title, actors }: { readonly title: string; readonly actors: readonly ReceiptActor[] }) {
  const { avatarHref } = useChatScope();
  // An empty group leaves out its heading too, so when everybody has read the message only the
  // first list appears.
  if (actors.length === 0) return undefined;
  return (
    <section>
      <h3 className="mb-1 text-xs text-muted">{title}</h3>
      <ul className="grid gap-1.5">
        {actors.map(({ id, label, avatarObjectId }) => (
          <li key={id} className="flex min-w-0 items-center gap-2">
            <ProductMemberAvatar
              actorId={id}
              label={label}
              size="tiny"
              avatarUrl={avatarObjectId && avatarHref(avatarObjectId)}
            />
            <bdi className="truncate">{label}</bdi>
          </li>
        ))}
      </ul>
    </section>
  );
}

/** "7/11 read", which opens the names. Between two people it is one word. */
export function ReadReceipt({ receipt }: { readonly receipt: NonNullable<ShownMessage["receipt"]> }) {
  const t = useTranslate();
  const { read, unread } = receipt;
  // There is no separate total: 7 who have read it and 4 who have not make the 11 in "7/11".
  const total = read.length + unread.length;
  // With nobody to count, "0/0" would say nothing.
  if (total === 0) return undefined;
  // With one person the lists hold either 1 and 0, which gives "read", or 0 and 1, which gives
  // "sent". A popover with a single name would add nothing.
  if (total === 1)
    return (
      <span className="text-xs text-muted">
        {t(`groupChat.receipt.${read.length > 0 ? "read" : "sent"}`)}
      </span>
    );
  return (
    <Popover>
      <PopoverTrigger>
        <button type="button" className="rounded-sm text-xs text-muted tabular-nums hover:text-ink">
          {t("groupChat.receipt.count", { read: read.length, total })}
        </button>
      </PopoverTrigger>
      <PopoverContent
        aria-label={t("groupChat.receipt.title")}
        className="grid max-h-80 w-56 gap-3 overflow-y-auto"
      >
        <Readers title={t("groupChat.receipt.readBy", { count: read.length })} actors={read} />
        <Readers title={t("groupChat.receipt.unreadBy", { count: unread.length })} actors={unread} />
      </PopoverContent>
    </Popover>
  );
}
