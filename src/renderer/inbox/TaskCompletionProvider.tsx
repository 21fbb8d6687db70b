import { ProductTaskCompletionAttentionProvider } from "@corvane/product-ui/inbox/ProductTaskCompletionUnreadBadge.tsx";
import { createContext, useState, type ReactNode } from "react";

export const SetUnreadCompletions = createContext<(workItemIds: ReadonlySet<string>) => void>(() => {});

/** Only holds the ids, so that the code that loads them stays out of the window's first bundle. */
export function TaskCompletionProvider({ children }: { readonly children: ReactNode }) {
  const [ids, setIds] = useState<ReadonlySet<string>>(new Set());
  return (
    <SetUnreadCompletions value={setIds}>
      <ProductTaskCompletionAttentionProvider unreadWorkItemIds={ids}>
        {children}
      </ProductTaskCompletionAttentionProvider>
    </SetUnreadCompletions>
  );
}
