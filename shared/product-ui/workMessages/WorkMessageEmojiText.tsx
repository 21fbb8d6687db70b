import { useLayoutEffect, useRef } from "react";
import { appendTextWithEmoji } from "../composer/editor/emoji.ts";

/** Text whose emoji look as they do in the editor, whatever fonts the system has. */
export function WorkMessageEmojiText({ value }: { readonly value: string }) {
  const root = useRef<HTMLSpanElement>(null);
  useLayoutEffect(() => {
    root.current?.replaceChildren();
    if (root.current) appendTextWithEmoji(root.current, value);
  }, [value]);
  return <span ref={root} />;
}
