/*
 * Start steps that register the document services with the host and start the brokers for
 * printing, conversion and page rendering. Heavy modules are imported inside callbacks or `lazy`,
 * so starting a step doesn't load them. Brokers put themselves on the host's cleanup list once
 * they have started, and the page broker builds on the previews that the `documents` step
 * provides.
 */
import type { DesktopDocumentOfficeFrames } from "../../main/documents/officeFrames.ts";
import { lazy, type Lazy } from "../../shared/async/lazy.ts";
import { taskDocumentPages } from "../controlPlaneBridge/start.ts";
import { feedbackOfficePreview } from "../feedback/start.ts";
import { draftHtmlResponder } from "../files/fileScheme.ts";
import { desktopAuth } from "../identity/authRuntime.ts";
import type { DesktopHost, StartStep } from "../lifecycle/host.ts";
import { officeDocumentPreviewer, remoteOfficePreview } from "../workbench/files/start.ts";
import { startDocumentConvertBroker } from "./documentConvertBroker.ts";
import { startDocumentPageBroker } from "./documentPageBroker.ts";
import { startDocumentPrintBroker } from "./documentPrintBroker.ts";
import { DesktopDraftHtmlPreview } from "./draftHtmlPreview.ts";
import { remoteOfficePreviewPort, taskDocumentPreviewPort } from "./previewPorts.ts";
import { attachmentFrames, documentPreviews, draftHtmlPreview } from "./tokens.ts";

const createFrames = () =>
  lazy(async () => new (await import("../../main/documents/officeFrames.ts")).DesktopDocumentOfficeFrames());

/**
 * The sign-in service is looked up when the previews are first loaded, not when the step runs. The
 * previews load the same `frames` that the caller holds, so viewers they register there can be
 * checked through it.
 */
const createPreviews = (host: DesktopHost, frames: Lazy<DesktopDocumentOfficeFrames>) =>
  lazy(async () => {
    const { createDocumentPreviews } = await import("../../main/documents/documentPreviews.ts");
    const { client, baseUrl, service: identity } = host.use(desktopAuth);
    return createDocumentPreviews({
      client,
      baseUrl,
      identity,
      fetchImpl: fetch,
      frames: await frames.load(),
    });
  });

function connectOfficeViewers(host: DesktopHost): void {
  // Two separate registries, each with its own previews: an address issued for a work item isn't
  // thereby allowed for feedback, nor the other way round.
  const frames = { workItems: createFrames(), feedback: createFrames() };
  const [previews, feedbackPreviews] = [
    createPreviews(host, frames.workItems),
    createPreviews(host, frames.feedback),
  ];
  host.provide(attachmentFrames, frames.workItems);
  host.provide(documentPreviews, previews);
  host.provide(remoteOfficePreview, remoteOfficePreviewPort(previews));
  host.provide(feedbackOfficePreview, {
    async open(scope, fileId) {
      const preview = await (await feedbackPreviews.load()).loadViewer(scope, fileId);
      if (preview.status !== "ready" || !preview.content) return undefined;
      return { kind: preview.kind === "SPREADSHEET" ? "SPREADSHEET" : "OFFICE", content: preview.content };
    },
    // Has to answer at once, so it doesn't load the frames: as long as there are none, no address
    // is allowed.
    allows: (url) => frames.feedback.current?.allows(url) ?? false,
  });
}

export const documents: StartStep = {
  name: "documents",
  run(host) {
    // One instance serves both tokens, so that the responder answers for the drafts registered
    // through the other.
    const draft = new DesktopDraftHtmlPreview();
    host.provide(draftHtmlPreview, draft);
    host.provide(draftHtmlResponder, (request) => draft.respond(request));
    host.provide(officeDocumentPreviewer, async (...values) => {
      // The preview waits for the host's search path as well as for its module, and fails if
      // either does.
      const [{ previewOfficeDocument }] = await Promise.all([
        import("./officeDocumentPreview.ts"),
        host.searchPath,
      ]);
      return previewOfficeDocument(...values);
    });
    connectOfficeViewers(host);
  },
};

/**
 * Falls back to the fixed code when the failure is no `Error` or has an empty message.
 */
const logFailure = (text: string, fallback: string) => (failure: unknown) =>
  console.warn(`[desktop] ${text}`, (failure instanceof Error && failure.message) || fallback);

// All brokers listen before any agent process starts, which takes their endpoints from the host's environment.

export const documentPrinting: StartStep = {
  name: "document print broker",
  // `void` drops the new length that `push` returns, so the step resolves to nothing.
  run: async (host) =>
    void host.quit.cleanup.push(await startDocumentPrintBroker(host.shell, host.environment)),
  contain: logFailure("PDF 打印宿主启动失败", "DOCUMENT_PRINT_HOST_UNAVAILABLE"),
};

export const documentConversion: StartStep = {
  name: "document conversion broker",
  async run(host) {
    // Identity and address are looked up for each conversion, so the broker can start without
    // them.
    const broker = await startDocumentConvertBroker(async (...request) => {
      const { baseUrl, service: identity } = host.use(desktopAuth);
      const { createPersonalWikiLegacyOfficeConverter } =
        await import("../../main/personalWiki/legacyOfficeConverter.ts");
      return createPersonalWikiLegacyOfficeConverter(baseUrl, identity)(...request);
    }, host.environment);
    host.quit.cleanup.push(broker);
  },
  contain: logFailure("旧版文档转换宿主启动失败", "DOCUMENT_CONVERT_HOST_UNAVAILABLE"),
};

/**
 * Has to follow `documents`, because `run` takes the previews which that step provides.
 */
export const documentPages: StartStep = {
  name: "document page broker",
  after: [documents],
  async run(host) {
    // One port serves both the requests that come through the host's token and those that come
    // through the broker.
    const port = taskDocumentPreviewPort(host.use(documentPreviews));
    host.provide(taskDocumentPages, async (input, signal) =>
      (await import("./renderDocumentPages.ts")).renderDocumentPages(port, input, signal),
    );
    host.quit.cleanup.push(await startDocumentPageBroker(port, host.environment));
  },
  contain: logFailure("文档逐页渲染宿主启动失败", "DOCUMENT_PAGE_HOST_UNAVAILABLE"),
};
