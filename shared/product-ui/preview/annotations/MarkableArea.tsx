import { useState, type ReactNode } from "react";
import { useMarkable } from "./useMarkable.ts";

/** Lets the user mark what a viewer draws in the page itself. Frames see to their own content. */
export function MarkableArea({ children }: { readonly children: ReactNode }) {
  const [root, setRoot] = useState<HTMLElement | null>(null);
  useMarkable(root);
  return (
    <div ref={setRoot} className="flex min-h-0 grow flex-col">
      {children}
    </div>
  );
}
