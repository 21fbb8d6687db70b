/*
 * Edits a list of topics as removable chips with a text field beneath. The list belongs to the
 * parent: adding and removing both call `onChange` with a new array, and only the unfinished text
 * is kept here.
 */
import { useState } from "react";
import { RemovableChip } from "../../components/feedback/RemovableChip.tsx";
import { Input } from "../../components/forms/Input.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";

const MAX_TOPICS = 50;
/**
 * Applies to the whole text in the field, not to each topic in it.
 */
const MAX_LENGTH = 100;

interface TopicsInputProps {
  readonly topics: readonly string[];
  readonly onChange: (topics: string[]) => void;
  readonly placeholder: string;
}

/** Words that are added one by one, with Enter or on leaving the field. */
export function TopicsInput({ topics, onChange, placeholder }: TopicsInputProps) {
  const t = useTranslate();
  const [text, setText] = useState("");
  function add(): void {
    // Text may hold several topics, split at Western or Chinese commas and semicolons. With "art"
    // present, "art, jazz；jazz" adds just "jazz": the filter drops known topics, the set repeated
    // ones.
    const added = text
      .split(/[,，、;；\n]/)
      .map((topic) => topic.trim())
      .filter((topic) => topic !== "" && !topics.includes(topic));
    // Cleared even if nothing was added, so leaving the field after Enter finds no text to add
    // twice.
    setText("");
    // At 48 topics, three new ones yield 50; the last is cut.
    if (added.length > 0) onChange([...topics, ...new Set(added)].slice(0, MAX_TOPICS));
  }
  return (
    <div className="grid gap-2">
      {topics.length > 0 && (
        <div className="flex flex-wrap gap-1.5">
          {topics.map((topic) => (
            <RemovableChip
              key={topic}
              removeLabel={t("todayHome.settings.removeTopic", { topic })}
              onRemove={() => onChange(topics.filter((each) => each !== topic))}
            >
              <span className="truncate">{topic}</span>
            </RemovableChip>
          ))}
        </div>
      )}
      <Input
        value={text}
        maxLength={MAX_LENGTH}
        placeholder={placeholder}
        disabled={topics.length >= MAX_TOPICS}
        onValueChange={setText}
        onEnter={add}
        onBlur={add}
      />
    </div>
  );
}
