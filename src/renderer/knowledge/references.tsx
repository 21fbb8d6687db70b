/*
 * Loads the picker and the link for knowledge references through dynamic imports, so their code is
 * fetched apart from this module. Both exported components wrap their lazy part in
 * KnowledgeCenterProvider, so each use brings its own provider and passes its props through
 * unchanged.
 */
import { lazyScreen } from "@corvane/product-ui/start/lazyScreen.tsx";
import type { KnowledgePickerProps } from "@corvane/product-ui/workItems/detail/ports.ts";
import { KnowledgeCenterProvider } from "./KnowledgeCenterProvider.tsx";

const Picker = lazyScreen(
  async () =>
    (await import("@corvane/product-ui/knowledge/references/KnowledgePicker.tsx")).KnowledgePickerDialog,
  null,
);
const Link = lazyScreen(
  async () =>
    (await import("@corvane/product-ui/knowledge/references/KnowledgeReferenceLink.tsx"))
      .KnowledgeReferenceLink,
  null,
);

/** For comments, which refer to documents of the knowledge centre. */
export const DesktopKnowledgePicker = (props: KnowledgePickerProps) => (
  <KnowledgeCenterProvider>
    <Picker {...props} />
  </KnowledgeCenterProvider>
);

export const DesktopKnowledgeReference = (props: { readonly reference: string }) => (
  <KnowledgeCenterProvider>
    <Link {...props} />
  </KnowledgeCenterProvider>
);
