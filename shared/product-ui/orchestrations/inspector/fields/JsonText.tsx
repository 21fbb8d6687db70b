/*
 * Edits a value as indented JSON and passes a change on only once the text parses and holds no
 * reserved key. The typed text lives in a draft beside the stored text it belongs to, so the
 * user's own spacing survives while a change from elsewhere still shows. Problems are worked out
 * anew from the shown text at each render.
 */
import { isUnsafeKey } from "@corvane/client-sdk/results/presentation.ts";
import { isRecord, parseGivenJson } from "@corvane/client-sdk/validation/values.ts";
import { useState } from "react";
import { FieldMessage } from "../../../components/forms/Field.tsx";
import { Textarea } from "../../../components/forms/Input.tsx";
import { useLeaveGuard } from "../../../shell/tabs/useLeaveGuard.ts";
import { useTranslate } from "../../../i18n/useTranslate.ts";
import { useInspector } from "../context.ts";

/** A key that no stored record may have. */
function reservedKey(value: unknown): string | undefined {
  if (Array.isArray(value)) return value.map(reservedKey).find((key) => key !== undefined);
  if (!isRecord(value)) return undefined;
  // A record's own keys are looked at before those inside its values, so the outermost bad key is
  // the one that the message names.
  const own = Object.keys(value).find((key) => key === "" || isUnsafeKey(key));
  return (
    own ??
    Object.values(value)
      .map(reservedKey)
      .find((key) => key !== undefined)
  );
}

/** For values of any shape. What isn't JSON yet stays in the field and out of the configuration. */
export function JsonText({
  value,
  onValueChange,
  ...rest
}: {
  readonly "aria-label": string;
  readonly value: unknown;
  readonly onValueChange: (value: unknown) => void;
}) {
  const t = useTranslate();
  const { disabled } = useInspector();
  const stored = value === undefined ? "" : JSON.stringify(value, undefined, 2);
  const [draft, setDraft] = useState<{ readonly text: string; readonly stored: string }>();
  // The draft counts only while the stored text is the one it was written against. If the value
  // changes from outside, stored differs and the draft is passed over.
  const text = draft && draft.stored === stored ? draft.text : stored;
  const parsed = parseGivenJson(text);
  const reserved = reservedKey(parsed);
  const problem =
    text.trim() !== "" && parsed === undefined
      ? t("orchestration.value.jsonInvalid")
      : reserved !== undefined
        ? t("orchestration.value.reserved", { name: reserved })
        : undefined;
  // Guards only text that would be lost. A stored value that already has a reserved key shows its
  // message but holds nobody back.
  useLeaveGuard(problem !== undefined && text !== stored);
  return (
    <>
      <Textarea
        autoGrow
        spellCheck={false}
        disabled={disabled}
        aria-invalid={problem !== undefined}
        className="font-mono text-sm"
        value={text}
        onValueChange={(next) => {
          const nextValue = parseGivenJson(next);
          const isStorable = nextValue !== undefined && reservedKey(nextValue) === undefined;
          // Typing {"a":1} notes the indented form that comes back through value, so the draft
          // still matches and the text isn't reformatted while typing. For an unfinished {"a": the
          // old stored text is noted, and the draft matches as well.
          const nextStored = isStorable ? JSON.stringify(nextValue, undefined, 2) : stored;
          setDraft({ text: next, stored: nextStored });
          if (isStorable) onValueChange(nextValue);
        }}
        {...rest}
      />
      {problem && <FieldMessage invalid>{problem}</FieldMessage>}
    </>
  );
}
