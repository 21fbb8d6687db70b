import { SendsWithChordContext } from "@corvane/product-ui/components/forms/Input.tsx";
import type { ReactNode } from "react";
import { useBridge, useWorkspace } from "../data/pageContext.ts";
import { useDesktopSendBehavior } from "./sendBehavior.ts";

/** The member's send key also holds where they answer an agent or comment in a plain text field. */
export function SendKeyProvider({ children }: { readonly children: ReactNode }) {
  const behavior = useDesktopSendBehavior(useBridge().productSettings, useWorkspace().id);
  return <SendsWithChordContext value={behavior === "COMMAND_ENTER"}>{children}</SendsWithChordContext>;
}
