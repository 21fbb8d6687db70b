/*
 * Binds the general words input to a document's tags, with the limits on their number and length
 * taken from the client SDK; the caller holds the tags and gets changes through `onChange`.
 */
import { MAX_TAG_LENGTH, MAX_TAGS } from "@corvane/client-sdk/knowledge/records.ts";
import { WordsInput } from "../../components/forms/WordsInput.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";

interface TagsInputProps {
  readonly tags: readonly string[];
  readonly onChange: (tags: readonly string[]) => void;
  readonly autoFocus?: boolean;
}

export function TagsInput({ tags, onChange, autoFocus }: TagsInputProps) {
  const t = useTranslate();
  return (
    <WordsInput
      autoFocus={autoFocus}
      words={tags}
      onChange={onChange}
      placeholder={t("knowledgeCenter.addTag")}
      maxWords={MAX_TAGS}
      maxLength={MAX_TAG_LENGTH}
    />
  );
}
