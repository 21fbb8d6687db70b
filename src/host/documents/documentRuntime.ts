import path from "node:path";
import { pathToFileURL } from "node:url";
import {
  DOCUMENT_RUNTIME_PATH,
  type DocumentCapability,
  type DocumentComponent,
  type DocumentEnvironment,
  type DocumentRuntime,
} from "@corvane/client-sdk/documents/runtimeContract.ts";
import { lazy, type Lazy } from "../../shared/async/lazy.ts";

let runtime: Lazy<DocumentRuntime> | undefined;

export function configureDesktopDocumentRuntime(resourcesRoot: string): void {
  const { href } = pathToFileURL(path.join(resourcesRoot, "agentic-cli", DOCUMENT_RUNTIME_PATH));
  runtime = lazy(() => import(href) as Promise<DocumentRuntime>);
}

export const desktopDocumentRuntimeConfigured = (): boolean => runtime !== undefined;

/** Converts with PowerPoint or WPS, where Windows has one installed. */
export async function convertDesktopPresentationWithCom(
  bytes: Uint8Array,
  extension: ".ppt" | ".pptx",
): Promise<Uint8Array | undefined> {
  if (process.platform !== "win32" || !runtime) return undefined;
  const { convertWithCom } = await import("@corvane/office/convertWithCom.ts");
  return convertWithCom(await runtime.load(), bytes, extension);
}

/** The environment for child processes that work on documents. */
export async function prepareDesktopDocumentEnvironment(
  base: DocumentEnvironment = process.env,
  capabilities: readonly DocumentCapability[] = ["python"],
  options: { readonly signal?: AbortSignal | undefined } = {},
): Promise<DocumentEnvironment> {
  if (!runtime) throw new Error("DOCUMENT_RUNTIME_NOT_CONFIGURED");
  const module = await runtime.load();
  const components: Partial<Record<DocumentCapability, DocumentComponent>> = {};
  for (const capability of capabilities) {
    components[capability] = await module.ensureDocumentRuntime(capability, {
      ...options,
      environment: base,
    });
  }
  return module.documentEnvironment(base, components.python, components.office);
}

let warmUp: Promise<unknown> | undefined;

/** Once, in the background; a failure changes nothing. */
export function warmUpDocumentRuntime(): void {
  warmUp ??= prepareDesktopDocumentEnvironment().catch((failure: Error) => {
    console.warn("[desktop] 文档组件预热失败", failure.message || "DOCUMENT_RUNTIME_PREPARE_FAILED");
  });
}
