import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from "react";
import { useTabCloseGuard } from "../../shell/tabs/documentTab.ts";
import { useConfirmDiscard } from "../../shell/tabs/useLeaveGuard.ts";
import { Input, Textarea, type InputProps, type TextareaProps } from "./Input.tsx";

/**
 * Saves what is typed however its field is left: also with its page or the window. Somebody is asked only after a save has
 * failed.
 */
export function useSaveOnLeaving(isUnsaved: boolean, save: () => void): void {
  const confirmDiscard = useConfirmDiscard();
  useTabCloseGuard(isUnsaved, () => (isUnsaved ? confirmDiscard() : undefined), save);
  const saveRest = useEffectEvent(() => {
    if (isUnsaved) save();
  });
  useEffect(() => () => saveRest(), []);
}

interface SavedText {
  readonly value: string;
  /** Resolves to whether that succeeded. */
  readonly onSave: (value: string) => Promise<boolean>;
  /** An empty field keeps what it held. */
  readonly required?: boolean;
}

interface Typed {
  readonly text: string;
  /** What stood there when it was saved. */
  readonly savedOver?: string;
}

/** Nothing replaces what is being typed; what was saved gives way to the stored value as soon as that is there. */
function useSavedText({ value, onSave, required = false }: SavedText) {
  const [typed, setTyped] = useState<Typed>();
  if (typed?.savedOver !== undefined && (value !== typed.savedOver || value === typed.text.trim()))
    setTyped(undefined);
  const isUnsaved = typed !== undefined && typed.savedOver === undefined && typed.text.trim() !== value;
  const latest = useRef<Typed>(undefined);
  useLayoutEffect(() => {
    latest.current = typed;
  });
  const sending = useRef<string>(undefined);
  async function save(): Promise<void> {
    const text = typed?.text.trim();
    if (text === undefined || sending.current === text) return;
    if (text === value || (required && text === "")) return setTyped(undefined);
    sending.current = text;
    const isSaved = await onSave(text);
    if (sending.current === text) sending.current = undefined;
    // What was typed meanwhile is saved when the field is left again.
    if (isSaved && latest.current === typed) setTyped({ text, savedOver: value });
  }
  const saveNow = () => void save();
  useSaveOnLeaving(isUnsaved, saveNow);
  return {
    value: typed?.text ?? value,
    onValueChange: (text: string) => setTyped({ text }),
    onBlur: saveNow,
  };
}

type Control<Props> = Omit<Props, keyof SavedText | "defaultValue" | "onValueChange" | "onBlur"> & SavedText;

/** A line of text, a date or a time that is saved as soon as it is left. */
export function SavedInput({ value, onSave, required, ...rest }: Control<InputProps>) {
  const field = useSavedText({ value, onSave, ...(required && { required }) });
  return <Input {...rest} {...field} onEnter={field.onBlur} />;
}

/** A text that is saved as soon as it is left. */
export function SavedTextarea({ value, onSave, required, ...rest }: Control<TextareaProps>) {
  return <Textarea {...rest} {...useSavedText({ value, onSave, ...(required && { required }) })} />;
}
