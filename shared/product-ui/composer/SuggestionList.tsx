import { commandPinKey } from "@corvane/client-sdk/workbench/slashCommands.ts";
import Pin from "lucide-react/icons/pin";
import PinOff from "lucide-react/icons/pin-off";
import { useEffect, useRef } from "react";
import { cn } from "../components/cn.ts";
import { Badge } from "../components/feedback/Badge.tsx";
import { decorativeIcon } from "../components/icon.tsx";
import { MentionChipTail } from "../components/identity/MentionChipTail.tsx";
import { menuItemClass } from "../components/overlays/menuClasses.ts";
import { useTranslate } from "../i18n/useTranslate.ts";
import type { CommandMenu, MentionRoster, Suggestion, SuggestionSection } from "./suggestions.ts";

interface SuggestionListProps {
  readonly sections: readonly SuggestionSection[];
  readonly active: Suggestion | undefined;
  readonly activeId: string;
  readonly pins: Pick<CommandMenu, "pinnedKeys" | "onTogglePin">;
  readonly onRetry: MentionRoster["onRetryMentionCategory"];
  readonly onActivate: (item: Suggestion) => void;
  readonly onChoose: (item: Suggestion) => void;
}

function SuggestionRow({
  item,
  active,
  activeId,
  pins,
  onActivate,
  onChoose,
}: SuggestionListProps & { readonly item: Suggestion }) {
  const t = useTranslate();
  const row = useRef<HTMLDivElement>(null);
  const isActive = item === active;
  useEffect(() => {
    if (isActive) row.current?.scrollIntoView({ block: "nearest" });
  }, [isActive]);
  const { mention, command } = item;
  const pinKey = command && commandPinKey(command);
  const pinned = pinKey !== undefined && pins.pinnedKeys?.includes(pinKey);
  return (
    <div
      ref={row}
      role="option"
      id={isActive ? activeId : undefined}
      aria-selected={isActive}
      data-highlighted={isActive || undefined}
      className={menuItemClass}
      onMouseMove={() => onActivate(item)}
      onClick={() => onChoose(item)}
    >
      {mention && <MentionChipTail type={mention.type} category={mention.category} />}
      <span className="max-w-2/3 shrink-0 truncate font-medium">{item.label}</span>
      <span className="grow truncate text-sm text-muted">{item.description}</span>
      {pinKey && (
        <Badge>
          {t(
            `desktop.workbench.commands.source.${pinKey.startsWith("personal:") ? "personalSkill" : "skill"}`,
          )}
        </Badge>
      )}
      {pinKey && pins.onTogglePin && (
        // An option cannot hold a button; the keyboard pins with Alt+Enter.
        <span
          title={`${t(`desktop.workbench.commands.${pinned ? "unpin" : "pin"}`)} (Alt+Enter)`}
          className={cn("-m-1 rounded-sm p-1 text-muted hover:text-ink", !pinned && !isActive && "invisible")}
          onClick={(event) => {
            event.stopPropagation();
            pins.onTogglePin?.(pinKey);
          }}
        >
          {decorativeIcon(pinned ? PinOff : Pin)}
        </span>
      )}
    </div>
  );
}

export function SuggestionList(props: SuggestionListProps) {
  const t = useTranslate();
  return props.sections.map(({ label, category, state, items }) => (
    <div key={label} role="group" aria-label={label}>
      <p aria-hidden="true" className="px-2.5 pt-1.5 pb-1 text-xs text-muted">
        {label}
      </p>
      {items.map((item) => (
        <SuggestionRow key={item.token} item={item} {...props} />
      ))}
      {state === "loading" && items.length === 0 && (
        <p className={cn(menuItemClass, "text-muted")}>{t("common.loading")}</p>
      )}
      {state === "error" && category && (
        <button
          type="button"
          tabIndex={-1}
          className={cn(menuItemClass, "text-danger-ink hover:bg-fill")}
          onClick={() => props.onRetry?.(category)}
        >
          {t("desktop.workbench.mentions.loadFailed")}
        </button>
      )}
    </div>
  ));
}
