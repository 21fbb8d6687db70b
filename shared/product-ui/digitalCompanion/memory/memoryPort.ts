import type { DigitalCompanionMemory } from "@corvane/client-sdk/digitalCompanion/memory/items.ts";
import type {
  CompanionMemoryDocumentUpload,
  CompanionMemoryRequest,
} from "@corvane/client-sdk/digitalCompanion/memory/requests.ts";
import type { TodayProfileResult } from "@corvane/client-sdk/todayHome/brief/profileNarrative.ts";
import { isRecord } from "@corvane/client-sdk/validation/values.ts";
import { createContext, use } from "react";
import type { digitalCompanionRequests } from "../../../../src/shared/digitalCompanion/requests.ts";
import type { InWorkspace } from "../../../../src/shared/ipc/contract.ts";
import { productToast } from "../../components/feedback/ProductToaster.tsx";
import type { InvalidationSource } from "../../data/invalidation.ts";
import { useMutation } from "../../data/useMutation.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";

/** Whose memory the screens show, and how they reach it. */
export interface CompanionMemorySource {
  /** Names the member and the workspace. */
  readonly key: string;
  readonly request: (request: CompanionMemoryRequest) => Promise<unknown>;
  readonly uploadDocument: (file: CompanionMemoryDocumentUpload) => Promise<unknown>;
  /** Has a model tell who the member is, from what the memory has concluded. */
  readonly writeProfile: () => Promise<TodayProfileResult>;
  /** Reading and writing memories as files of this computer. */
  readonly files: Pick<
    InWorkspace<typeof digitalCompanionRequests>,
    "exportMemory" | "pickMemoryImport" | "importMemory"
  >;
  /** The single facts, with the words that they rest on. */
  readonly facts: readonly DigitalCompanionMemory[];
  /** Changes that other windows and desktops make. */
  readonly onChanged: InvalidationSource;
}

export const MemorySourceContext = createContext<CompanionMemorySource | undefined>(undefined);

export function useMemorySource(): CompanionMemorySource {
  const source = use(MemorySourceContext);
  if (!source) throw new Error("COMPANION_MEMORY_SOURCE_MISSING");
  return source;
}

export const MEMORY_KEY = ["companionMemory"] as const;

const UPDATED_EVENT = "corvane:companion-memory-updated";

/** Lets every view of the memory on this page read it again. */
export const announceMemoryUpdate = () => window.dispatchEvent(new Event(UPDATED_EVENT));

export const onMemoryUpdated: InvalidationSource = (invalidate) => {
  window.addEventListener(UPDATED_EVENT, invalidate);
  return () => window.removeEventListener(UPDATED_EVENT, invalidate);
};

/** An edit without a connection: the host makes it later. */
export const isWaitingEdit = (result: unknown): boolean =>
  isRecord(result) && result["offlineEdit"] === "queued";

interface MemorySave {
  readonly perform: () => Promise<unknown>;
  readonly message: string;
}

/** One change at a time. */
export function useMemorySave() {
  const t = useTranslate();
  return useMutation(({ perform }: MemorySave) => perform(), {
    invalidates: [MEMORY_KEY],
    isPostponed: isWaitingEdit,
    errors: {
      DIGITAL_COMPANION_MEMORY_INVALID: "memoryHub.contentRefused",
      fallback: "memoryHub.saveFailed",
    },
    onSuccess(result, { message }) {
      if (isWaitingEdit(result)) return void productToast.info(t("memoryHub.offlineEditQueued"));
      productToast.success(message);
      announceMemoryUpdate();
    },
  });
}
