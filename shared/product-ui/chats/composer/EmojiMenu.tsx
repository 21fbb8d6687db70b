/*
 * Offers a fixed set of emojis in a popover above its button and hands the picked one to `onPick`.
 * What becomes of it is up to the caller; the menu keeps only whether it is open.
 */
import Smile from "lucide-react/icons/smile";
import { useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { Popover, PopoverContent, PopoverTrigger } from "../../components/overlays/Popover.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { WorkMessageEmojiText } from "../../workMessages/WorkMessageEmojiText.tsx";

/**
 * Split at spaces, not into characters, because ❤️ and ⚠️ consist of two code points each. The 50
 * entries fill five rows of the ten-column grid, and none may occur twice, since each is its own
 * React key.
 */
const OFFERED =
  "👍 👎 👌 🙏 👏 💪 🤝 👋 😀 😄 😂 😅 😊 😉 😍 😎 🤔 😐 😢 😭 😡 😱 😴 🤯 🎉 🎁 🎯 🔥 🚀 ⭐ ✅ ❌ ❓ ❗ 💡 📌 📎 📅 📈 📉 💰 📦 🔍 🔒 ⏰ ☕ 🌹 ❤️ ⚠️ ✨".split(
    " ",
  );

export function EmojiMenu({ onPick }: { readonly onPick: (emoji: string) => void }) {
  const t = useTranslate();
  const [isOpen, setOpen] = useState(false);
  return (
    <Popover open={isOpen} onOpenChange={setOpen}>
      <PopoverTrigger>
        <IconButton icon={Smile} label={t("groupChat.composer.emoji")} />
      </PopoverTrigger>
      <PopoverContent
        side="top"
        aria-label={t("groupChat.composer.emoji")}
        className="grid w-auto grid-cols-10 p-1.5"
        // The editor gets the focus, and the emoji stands at its caret.
        onCloseAutoFocus={(event) => event.preventDefault()}
      >
        {OFFERED.map((emoji) => (
          <Button
            key={emoji}
            iconOnly
            tone="ghost"
            aria-label={emoji}
            className="text-lg"
            onClick={() => {
              // The popover is controlled, so a pick has to close it here.
              setOpen(false);
              onPick(emoji);
            }}
          >
            <WorkMessageEmojiText value={emoji} />
          </Button>
        ))}
      </PopoverContent>
    </Popover>
  );
}
