import type { WorkCommentItem } from "@corvane/client-sdk/workItems/collaboration.ts";
import { toggleCommentReaction } from "@corvane/client-sdk/workItems/collaborationView.ts";
import SmilePlus from "lucide-react/icons/smile-plus";
import { useState } from "react";
import { Button } from "../../../components/buttons/Button.tsx";
import { IconButton } from "../../../components/buttons/IconButton.tsx";
import { useMemberNames } from "../../../components/identity/memberDirectory.ts";
import { Popover, PopoverContent, PopoverTrigger } from "../../../components/overlays/Popover.tsx";
import { useFormat, useTranslate } from "../../../i18n/useTranslate.ts";
import { WorkMessageEmojiText } from "../../../workMessages/WorkMessageEmojiText.tsx";
import { useDetailScope } from "../scope.ts";
import { useCollaborationCommand } from "./useCollaborationCommand.ts";

const OFFERED = ["👍", "👎", "✅", "🎉", "❤️", "😄", "👀", "🚀"];

interface ReactionProps {
  readonly item: WorkCommentItem;
}

function useToggle({ comment: { id: commentId }, reactions }: WorkCommentItem) {
  const command = useCollaborationCommand();
  const { collaboration, viewerId: actorId } = useDetailScope();
  return (code: string) => {
    const adds = !reactions.some((each) => each.code === code && each.actorIds.includes(actorId));
    const { store } = collaboration;
    store.set(toggleCommentReaction(store.get(), { commentId, code, actorId }, adds));
    void command({ command: adds ? "react" : "unreact", commentId, reactionCode: code });
  };
}

export function ReactionPicker({ item }: ReactionProps) {
  const t = useTranslate();
  const toggle = useToggle(item);
  const [open, setOpen] = useState(false);
  return (
    <Popover open={open} onOpenChange={setOpen}>
      <PopoverTrigger>
        <IconButton size="compact" icon={SmilePlus} label={t("work.collaboration.react")} />
      </PopoverTrigger>
      <PopoverContent
        side="top"
        align="end"
        aria-label={t("work.collaboration.react")}
        className="flex w-auto p-1"
        onClick={() => setOpen(false)}
      >
        {OFFERED.map((code) => (
          <Button key={code} iconOnly tone="ghost" aria-label={code} onClick={() => toggle(code)}>
            <WorkMessageEmojiText value={code} />
          </Button>
        ))}
      </PopoverContent>
    </Popover>
  );
}

export function Reactions({ item }: ReactionProps) {
  const [format, nameOf, toggle] = [useFormat(), useMemberNames(), useToggle(item)];
  const { viewerId, canComment } = useDetailScope();
  return (
    <div className="flex flex-wrap gap-1">
      {item.reactions.map(({ code, actorIds }) => (
        <button
          key={code}
          type="button"
          disabled={!canComment}
          aria-pressed={actorIds.includes(viewerId)}
          title={format.list(actorIds.map((id) => nameOf(id)).filter(Boolean))}
          className="flex h-6 items-center gap-1 rounded-full border border-line px-2 text-xs tabular-nums hover:bg-fill aria-pressed:border-accent-ink/40 aria-pressed:bg-accent-soft aria-pressed:text-accent-ink"
          onClick={() => toggle(code)}
        >
          <WorkMessageEmojiText value={code} />
          {actorIds.length}
        </button>
      ))}
    </div>
  );
}
