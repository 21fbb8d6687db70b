import { useLayoutEffect, useRef, type RefObject } from "react";
import type { MessageEditorHandle } from "./MessageEditor.tsx";

/**
 * For the element around an editor whose `key` names its draft: the next draft's editor takes over the focus, and
 * never takes it from elsewhere.
 */
export function useDraftFocus(
  editor: RefObject<MessageEditorHandle | null>,
  editorKey: string,
  autoFocus = false,
) {
  const hasFocus = useRef(autoFocus);
  useLayoutEffect(() => {
    if (hasFocus.current) editor.current?.focus();
  }, [editor, editorKey]);
  return { onFocus: () => void (hasFocus.current = true), onBlur: () => void (hasFocus.current = false) };
}
