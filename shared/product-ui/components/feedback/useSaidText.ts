import { useEffect } from "react";
import { announce } from "./announce.ts";

/** Says a text that appears, and each that takes its place. A live region that comes along with its text is silent. */
export function useSaidText(text: string | undefined): void {
  useEffect(() => {
    if (text) announce(crypto.randomUUID(), text);
  }, [text]);
}
