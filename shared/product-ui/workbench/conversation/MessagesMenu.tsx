import { workbenchUserMessagePreview } from "@corvane/client-sdk/workbench/titles.ts";
import ListTree from "lucide-react/icons/list-tree";
import { useState } from "react";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from "../../components/overlays/DropdownMenu.tsx";
import { RelativeTime } from "../../components/text/RelativeTime.tsx";
import { useQuery } from "../../data/useQuery.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useScreen } from "../state/screen.ts";

/** A mention that the summary's end cuts off would show its address. */
const textOf = (summary: string) =>
  workbenchUserMessagePreview(summary.replace(/\[(@[^\]]*)\]\([^)]*$/, "$1"));

/** The user's messages throughout a conversation, however long, to go back to. */
export function MessagesMenu({ sessionId }: { readonly sessionId: string }) {
  const t = useTranslate();
  const { screen, props } = useScreen();
  const { historyPage } = props.actions;
  // Kept here rather than inside the menu because the query below is enabled by it.
  const [isOpen, setOpen] = useState(false);
  const messages = useQuery({
    key: ["workbench", "messages", sessionId],
    enabled: isOpen,
    staleMs: 0,
    // Only the navigation part of the page is used, so a single entry is asked for. A missing page
    // or missing navigation gives an empty list.
    load: async () =>
      (await historyPage?.(sessionId, { limit: 1, includeNavigation: true }))?.navigation?.turns ?? [],
  });
  // Hosts without historyPage get no menu. The check follows the hooks, which must run on every
  // render.
  if (!historyPage) return undefined;
  const label = t("desktop.workbench.transcript.messages");
  return (
    <DropdownMenu open={isOpen} onOpenChange={setOpen}>
      <DropdownMenuTrigger aria-label={label} title={label} icon={ListTree} />
      <DropdownMenuContent align="end" aria-label={label} className="max-w-96">
        <AsyncView query={messages}>
          {(turns) =>
            turns.map(({ sequence, at, summary }) => (
              <DropdownMenuItem key={sequence} onSelect={() => screen.store.set({ focus: { sequence } })}>
                <span className="min-w-0 grow truncate">
                  {textOf(summary) ?? t("desktop.workbench.transcript.filesOnly")}
                </span>
                <RelativeTime value={at} className="shrink-0 text-sm text-muted" />
              </DropdownMenuItem>
            ))
          }
        </AsyncView>
      </DropdownMenuContent>
    </DropdownMenu>
  );
}
