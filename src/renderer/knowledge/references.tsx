import type { KnowledgePickerProps } from "@corvane/product-ui/workItems/detail/ports.ts";
import { lazy, Suspense } from "react";
import { KnowledgeCenterProvider } from "./KnowledgeCenterProvider.tsx";

const Picker = lazy(async () => ({
  default: (await import("@corvane/product-ui/knowledge/references/KnowledgePicker.tsx"))
    .KnowledgePickerDialog,
}));
const Link = lazy(async () => ({
  default: (await import("@corvane/product-ui/knowledge/references/KnowledgeReferenceLink.tsx"))
    .KnowledgeReferenceLink,
}));

/** For comments, which refer to documents of the knowledge centre. */
export const DesktopKnowledgePicker = (props: KnowledgePickerProps) => (
  <KnowledgeCenterProvider>
    <Suspense>
      <Picker {...props} />
    </Suspense>
  </KnowledgeCenterProvider>
);

export const DesktopKnowledgeReference = (props: { readonly reference: string }) => (
  <KnowledgeCenterProvider>
    <Suspense>
      <Link {...props} />
    </Suspense>
  </KnowledgeCenterProvider>
);
