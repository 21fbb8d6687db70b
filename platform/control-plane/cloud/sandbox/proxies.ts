/*
 * Serves the raw routes through which the holder of a lease reaches its sandbox folder: MCP
 * messages, file uploads, file downloads and a small desktop page. What follows the fourth slash
 * of the path names the lease, and each working route authenticates it before it touches the
 * folder. The two routes that read a body authenticate again once the body is in, because a lease
 * can end meanwhile. File work goes through `locateFile` and `putFile`, tool calls through a tool
 * server built afresh for each message.
 */
import { createReadStream } from "node:fs";
import type { IncomingMessage } from "node:http";
import { pipeline } from "node:stream/promises";
import { MAX_SANDBOX_FILE_BYTES } from "@corvane/client-sdk/cloud/sandbox.ts";
import { escapeHtml } from "@corvane/client-sdk/text/html.ts";
import { isRecord, isString, parseJson } from "@corvane/client-sdk/validation/values.ts";
import type { Locale } from "@corvane/localization/locales.ts";
import { formatMessage } from "@corvane/localization/messageFormat.ts";
import { cloudSandboxMessages } from "@corvane/localization/messages/cloudSandbox.ts";
import { toolResponder } from "@corvane/mcp/server.ts";
import { ApiError, type ControlPlane, type RawRoutes } from "../../module.ts";
import { bearerToken } from "../../server/access.ts";
import { readContent } from "../../server/readContent.ts";
import { requestLocale } from "../../server/requestLocale.ts";
import { disconnectSignal, sendResult } from "../../server/responses.ts";
import { locateFile, putFile } from "./files.ts";
import { authenticateLease, openFolder, sandboxCommands } from "./leases.ts";
import { sandboxToolServer } from "./tools.ts";

const MAX_MESSAGE_BYTES = 16 * 1024 * 1024;
/**
 * Room for what a multipart form adds around the file: boundaries, part headers and the path
 * field.
 */
const FORM_OVERHEAD_BYTES = 64 * 1024;

const invalid = () => new ApiError(400, "REQUEST_INVALID");

/**
 * Each message is escaped before it goes into the markup, so a translation can hold `<` or `&`
 * without breaking the page.
 */
function desktopPage(locale: Locale): string {
  const text = (key: keyof typeof cloudSandboxMessages) =>
    escapeHtml(formatMessage(cloudSandboxMessages[key], locale));
  return `<!doctype html>
<html lang="${locale}"><meta charset="utf-8"><title>${text("cloudSandbox.desktop")}</title>
<style>
  :root { color-scheme: light dark; background: Canvas; font: 14px/1.5 system-ui, sans-serif }
  main { display: grid; place-content: center; height: 90vh; padding: 0 24px; text-align: center }
  h1 { font-size: 15px; margin: 0 } p { max-width: 30em; opacity: .7 }
</style>
<main><h1>${text("cloudSandbox.noDesktop")}</h1><p>${text("cloudSandbox.noDesktopDetail")}</p></main>`;
}

/** What a lease's holder reaches with the lease's own tokens. */
export function sandboxProxies(plane: ControlPlane): RawRoutes {
  // `/v1/cloud-sandbox/mcp/abc` splits into an empty string, `v1`, `cloud-sandbox`, `mcp` and
  // `abc`, so index 4 is the first segment after the route. `leaseOf` joins the rest again:
  // `abc/x` is looked up whole and not cut down to `abc`.
  const segmentsOf = (url: URL) => url.pathname.split("/").slice(4);
  const leaseOf = (url: URL, request: IncomingMessage) =>
    authenticateLease(plane, segmentsOf(url).join("/"), "access", bearerToken(request));

  return {
    // Without MCP sessions: each request stands alone, and a client cancels one by hanging up.
    async "POST /v1/cloud-sandbox/mcp/"(url, request, response) {
      const signal = disconnectSignal(response);
      const folder = await openFolder(plane, leaseOf(url, request));
      const message = parseJson((await readContent(request, MAX_MESSAGE_BYTES)).toString());
      if (!isRecord(message)) throw invalid();
      // It may have ended while the message came in.
      const { id } = leaseOf(url, request);
      const { respond, cancelAll } = toolResponder(
        sandboxToolServer(id, folder, plane.service(sandboxCommands)),
      );
      // An abort that has already happened would not reach a listener added now, so it is checked
      // first. No await stands between the two lines, so none can slip through.
      signal.throwIfAborted();
      signal.addEventListener("abort", cancelAll);
      const outcome = await respond(message);
      // A message that yields no outcome is acknowledged with an empty 202.
      if (outcome) await sendResult(response, outcome, signal);
      else response.writeHead(202).end();
    },

    "GET /v1/cloud-sandbox/mcp/": () => Promise.reject(new ApiError(405, "METHOD_NOT_ALLOWED")),

    async "POST /v1/cloud-sandbox/file-upload/"(url, request, response) {
      const lease = leaseOf(url, request);
      const content = await readContent(request, MAX_SANDBOX_FILE_BYTES + FORM_OVERHEAD_BYTES);
      // A missing content type becomes an empty one, which makes `formData` reject. The catch
      // turns that into no form at all, and the check below answers 400.
      const headers = { "content-type": request.headers["content-type"] ?? "" };
      const form = await new Response(content, { headers }).formData().catch(() => undefined);
      const [path, file] = [form?.get("path"), form?.get("file")];
      if (!isString(path) || !(file instanceof Blob)) throw invalid();
      // Called for its refusal alone: a lease that ended during the upload must not write any
      // more.
      leaseOf(url, request);
      await putFile(await openFolder(plane, lease), path, file);
      await sendResult(response, { success: true }, disconnectSignal(response));
    },

    async "GET /v1/cloud-sandbox/file-download/"(url, request, response) {
      const folder = await openFolder(plane, leaseOf(url, request));
      // The file is located before the head goes out, so that a refusal can still become an error
      // status. Once the 200 is sent, a failing read can only break off the response.
      const file = await locateFile(folder, url.searchParams.get("path") ?? "", MAX_SANDBOX_FILE_BYTES);
      response.writeHead(200, { "Content-Type": "application/octet-stream", "Cache-Control": "no-store" });
      await pipeline(createReadStream(file), response);
    },

    async "GET /v1/cloud-sandbox/desktop/"(url, request, response) {
      // Here the token is a path segment, as in `desktop/<id>/<token>`, and not a bearer header.
      // Absent segments count as empty strings.
      const [id = "", token = ""] = segmentsOf(url);
      authenticateLease(plane, id, "desktop", token);
      // The policy allows inline styles and nothing else, so a script, image or font added to
      // `desktopPage` would not load without a change here.
      response.writeHead(200, {
        "Content-Type": "text/html; charset=utf-8",
        "Cache-Control": "no-store",
        "Content-Security-Policy": "default-src 'none'; style-src 'unsafe-inline'",
        "X-Frame-Options": "SAMEORIGIN",
      });
      response.end(desktopPage(requestLocale(request.headers)));
    },
  };
}
