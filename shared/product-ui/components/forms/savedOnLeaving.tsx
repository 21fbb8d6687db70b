import { trimText } from "@corvane/client-sdk/text/trimText.ts";
import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from "react";
import { useTabCloseGuard } from "../../shell/tabs/documentTab.ts";
import { useConfirmDiscard } from "../../shell/tabs/useLeaveGuard.ts";
import { Input, Textarea, type InputProps, type TextareaProps } from "./Input.tsx";

/**
 * Saves what is typed however its field is left: also with its page or the window. Somebody is asked only after a save has
 * failed, or while it takes long. `unsaved` is undefined when there is nothing to save, and `save` resolves to whether it
 * succeeded.
 */
export function useSaveOnLeaving(unsaved: string | undefined, save: (text: string) => Promise<boolean>) {
  const confirmDiscard = useConfirmDiscard();
  const sending = useRef(new Map<string, Promise<boolean>>());
  /** Then the page may already show what isn't stored yet. */
  const [isSending, setSending] = useState(false);
  const isGivenUp = useRef(false);
  async function saveNow(): Promise<boolean> {
    const all = sending.current;
    if (unsaved !== undefined && !all.has(unsaved)) {
      all.set(unsaved, save(unsaved));
      setSending(true);
      void all.get(unsaved)?.then(() => {
        all.delete(unsaved);
        setSending(all.size > 0);
      });
    }
    return (await Promise.all(all.values())).every(Boolean);
  }
  const ask = async () => (isGivenUp.current = await confirmDiscard());
  useTabCloseGuard(unsaved !== undefined || isSending, ask, { save: saveNow });
  const saveRest = useEffectEvent(() => isGivenUp.current || void saveNow());
  useEffect(() => () => void saveRest(), []);
  return { isSending, saveNow: () => void saveNow() };
}

interface SavedText {
  readonly value: string;
  /** Resolves to whether that succeeded. */
  readonly onSave: (value: string) => Promise<boolean>;
  /** An empty field keeps what it held. */
  readonly required?: boolean | undefined;
  readonly maxLength?: number | undefined;
}

interface Typed {
  readonly text: string;
  /** What stood there when it was saved. */
  readonly savedOver?: string;
}

/** Nothing replaces what is being typed; what was saved gives way to the stored value as soon as that is there. */
function useSavedText({ value, onSave, required = false, maxLength = Infinity }: SavedText) {
  const [typed, setTyped] = useState<Typed>();
  if (typed?.savedOver !== undefined && (value !== typed.savedOver || value === trimText(typed.text)))
    setTyped(undefined);
  const latest = useRef<Typed>(undefined);
  useLayoutEffect(() => {
    latest.current = typed;
  });
  const text = typed && typed.savedOver === undefined ? trimText(typed.text) : undefined;
  const unsaved = text === value || (required && text === "") ? undefined : text;
  const { isSending, saveNow } = useSaveOnLeaving(unsaved, async (sent) => {
    const isSaved = sent.length <= maxLength && (await onSave(sent));
    // What was typed meanwhile is saved when the field is left again.
    if (isSaved && latest.current === typed) setTyped({ text: sent, savedOver: value });
    return isSaved;
  });
  return {
    value: typed?.text ?? value,
    onValueChange: (next: string) => setTyped({ text: next }),
    onBlur: () => {
      if (unsaved !== undefined) saveNow();
      else if (!isSending && text !== undefined) setTyped(undefined);
    },
  };
}

type Control<Props> = Omit<Props, keyof SavedText | "defaultValue" | "onValueChange" | "onBlur"> & SavedText;

/** A line of text, a date or a time that is saved as soon as it is left. */
export function SavedInput({ value, onSave, required, ...rest }: Control<InputProps>) {
  const field = useSavedText({ value, onSave, required, maxLength: rest.maxLength });
  return <Input {...rest} {...field} onEnter={field.onBlur} />;
}

/** A text that is saved as soon as it is left. */
export function SavedTextarea({ value, onSave, required, ...rest }: Control<TextareaProps>) {
  return <Textarea {...rest} {...useSavedText({ value, onSave, required, maxLength: rest.maxLength })} />;
}
