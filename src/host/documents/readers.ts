import { HostThread } from "../threads/hostThread.ts";
import type { DocumentOperations } from "./documents.thread.ts";

/** The application's own readers of office files, which would hold up the event loop for seconds. */
export const documentReaders = new HostThread<DocumentOperations>("documents", import.meta.url);
