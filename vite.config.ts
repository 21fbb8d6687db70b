import tailwindcss from "@tailwindcss/vite";
import { defineConfig } from "vite";
import { asciiChunks } from "./scripts/asciiSource.ts";
import { emojiImages } from "./scripts/emojiImages.ts";
import { firstPicture } from "./scripts/firstPicture.ts";
import { pageMessageTables } from "./scripts/messageTables.ts";
import { pdfAssets } from "./scripts/pdfAssets.ts";
import { slotModules, slotsTogether, surfaceModules } from "./scripts/slotModules.ts";
import { startupChunks } from "./scripts/startupChunks.ts";
import { thirdPartyNotices } from "./scripts/thirdPartyNotices.ts";

const slots = slotModules(import.meta.dirname);
const home = ["src/renderer/todayHome/DesktopWorkbenchHomePage.tsx"];
const answers = ["shared/product-ui/workAttachments/AttachmentContent.tsx"];
const knowledge = ["src/renderer/knowledge/DesktopKnowledgeCenterPage.tsx"];
const showFrame = ["src/renderer/app/showFrame.tsx"];
// Most pages are made of these.
const lists = [
  "shared/product-ui/attachments/takeFiles.ts",
  "shared/product-ui/components/feedback/RemovableChip.tsx",
  "shared/product-ui/components/files/downloadBlob.ts",
  "shared/product-ui/components/forms/SearchField.tsx",
  "shared/product-ui/components/forms/WordsInput.tsx",
  "shared/product-ui/components/layout/DescriptionList.tsx",
  "shared/product-ui/components/layout/Page.tsx",
  "shared/product-ui/components/layout/Section.tsx",
  "shared/product-ui/components/layout/SplitView.tsx",
  "shared/product-ui/components/layout/useOwnWidth.ts",
  "shared/product-ui/components/lists/DataTable.tsx",
  "shared/product-ui/components/lists/KeyHints.tsx",
  "shared/product-ui/components/lists/LoadMore.tsx",
  "shared/product-ui/components/lists/VirtualList.tsx",
  "shared/product-ui/components/overlays/Sheet.tsx",
  "shared/product-ui/components/media/Player.tsx",
  "shared/product-ui/data/useWriteForm.ts",
  "shared/product-ui/permissions/ReadingMark.tsx",
  "shared/product-ui/preview/documents/frameMessages.ts",
  "src/renderer/routes/useRouteState.ts",
];
// With what some of them load further.
const furtherWindows = [...surfaceModules(import.meta.dirname), ...answers, ...knowledge];

const groups = [
  // Compiled beside the frame, on a thread of its own.
  { name: "react", test: /node_modules[\\/]react-dom[\\/]/, priority: 10 },
  ...startupChunks({
    start: ["src/renderer/app/desktopFrame.ts"],
    // The smallest windows need nothing else of the main one's.
    window: {
      of: [...showFrame, ...slots, ...home, ...lists],
      and: [
        "src/renderer/app/showSurface.tsx",
        "src/renderer/digitalCompanion/DigitalCompanionPetSurface.tsx",
        "src/renderer/workflowRecorder/WorkflowRecorderControlSurface.tsx",
      ],
    },
    frame: showFrame,
    tools: { of: slots, and: furtherWindows },
    slots,
    // Not a stage: the many pages that show answers and files share it.
    content: { of: [...home, ...answers], and: furtherWindows },
    // Every workspace has it, behind the tabs if not before them.
    home,
    lists,
  }),
  // An icon is smaller than the request for it.
  { name: "icons", test: /lucide-react/, minShareCount: 2 },
  // With what its tabs share.
  { name: "knowledge", test: /DesktopKnowledgeCenterPage\.tsx$/ },
];

export default defineConfig({
  root: "src/renderer",
  base: "./",
  plugins: [
    tailwindcss(),
    pageMessageTables,
    slotsTogether(import.meta.dirname),
    emojiImages,
    pdfAssets,
    thirdPartyNotices,
    firstPicture("./src/renderer/firstPicture.tsx"),
    asciiChunks,
  ],
  worker: { format: "es", rolldownOptions: { output: { entryFileNames: "workers/[name].js" } } },
  build: {
    target: "esnext",
    modulePreload: { polyfill: false },
    reportCompressedSize: false,
    // Its limit is meant for pages that come over a network.
    chunkSizeWarningLimit: Infinity,
    rolldownOptions: {
      // Libraries mark what a server may not run, which means nothing here.
      checks: { moduleLevelDirective: false, ineffectiveDynamicImport: false, bundlerTimings: false },
      output: { codeSplitting: { groups } },
    },
  },
});
