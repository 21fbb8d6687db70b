import { setTimeout } from "node:timers/promises";
import { graphStructure } from "@corvane/client-sdk/orchestrations/graphStructure.ts";
import { readHttpParameterRows, typedBody } from "@corvane/client-sdk/orchestrations/http/rows.ts";
import { httpAuthSettings } from "@corvane/client-sdk/orchestrations/http/settings.ts";
import { memberNames, valueText } from "@corvane/client-sdk/orchestrations/typedValues.ts";
import { decodePage } from "@corvane/client-sdk/text/decodePage.ts";
import {
  parseWebSearchResults,
  webSearchRequest,
} from "@corvane/client-sdk/modelProviders/webSearchProtocols.ts";
import type { Omission } from "@corvane/client-sdk/results/omissions.ts";
import {
  isFilledText,
  isRecord,
  isString,
  isTextList,
  parseGivenJson,
  parseJson,
  toPlainText,
  type ValueRecord,
} from "@corvane/client-sdk/validation/values.ts";
import { WebFailure } from "@corvane/web/failure.ts";
import { webRequest, type WebRequest } from "@corvane/web/http.ts";
import { goesOn, nextPageOf } from "@corvane/web/nextPage.ts";
import { requestPublic, type PublicResponse } from "@corvane/web/publicRequest.ts";
import { extractWebPage } from "../../../documents/text/extraction.ts";
import { listSearchServices } from "../../../models/configurations.ts";
import { workspacePolicy } from "../../governance/policy.ts";
import { openSecret } from "../../../storage/sealedSecrets.ts";
import { NodeFailure, type CallComponent, type NodeContext } from "../component.ts";
import { readSaidPath } from "@corvane/client-sdk/orchestrations/saidData.ts";
import { runGraph } from "../store.ts";
import { splitTemplate } from "../values.ts";

/**
 * Hosts of the local network that orchestrations may reach, each with its port unless that is the protocol's own,
 * separated by commas. All others of this computer and its network are closed to them.
 */
export const LOCAL_HOSTS_VARIABLE = "CORVANE_ORCHESTRATION_LOCAL_HOSTS";

const isNamedHost = ({ host }: URL) =>
  (process.env[LOCAL_HOSTS_VARIABLE] ?? "").split(",").some((each) => each.trim().toLowerCase() === host);

const MAX_RESPONSE_BYTES = 3 * 1024 * 1024;
const USER_AGENT = "Mozilla/5.0 (compatible; Corvane)";

export const timeoutOf = ({ timeoutSeconds }: ValueRecord): number =>
  (Number(timeoutSeconds) > 0 ? Math.min(Number(timeoutSeconds), 3600) : 30) * 1000;

/** As people write it, often without the protocol. */
function parseAddress(text: string): URL | null {
  const address = text.trim();
  // "example.com:8080" begins with a host, not with a protocol.
  return URL.parse(/^[a-z][a-z\d+.-]*:(?!\d)/i.test(address) ? address : `https://${address}`);
}

function addressIn(text: string): URL {
  const url = parseAddress(text);
  if (!url) throw new NodeFailure("ORCHESTRATION_NODE_CONFIGURATION_INVALID", "url");
  return url;
}

/** The step's address. What is filled in as a parameter stays one: "R&D" begins no other, "+08:00" keeps its sign. */
function addressOf({ settings, config, resolve, textFor }: NodeContext): URL {
  const template = settings["url"];
  if (!isString(template) || !template.includes("?")) return addressIn(textFor("models", config["url"]));
  let address = "";
  let written = "";
  splitTemplate(
    template,
    (text) => {
      address += text;
      written += text;
    },
    (expression) => {
      const resolved = resolve(`{{${expression}}}`);
      const value = memberNames(resolved) ?? valueText(resolved);
      const isParameter = /[?&][^?=&#]+=[^&#]*$/.test(written);
      // What is only added at times, as in "?q={{…}}{{…}}".
      const isNext = value.startsWith("&") && !written.endsWith("=");
      address +=
        isParameter && !isNext ? value.replace(/[&#+]|%(?![\da-f]{2})/gi, encodeURIComponent) : value;
      written += "…";
    },
  );
  return addressIn(address);
}

/** To an address that a flow or its input has named. */
export async function requestAddress(
  { plane, run }: NodeContext,
  request: Omit<WebRequest, "lookup" | "url"> & { readonly url: string },
  signal: AbortSignal,
): Promise<PublicResponse> {
  const url = addressIn(request.url);
  const { allowExternalNetwork, externalHostAllowlist: hosts } = workspacePolicy(plane, run);
  const isAllowed = (host: string) =>
    allowExternalNetwork &&
    (hosts.length === 0 ||
      hosts.some((each) => host === each || host.endsWith(`.${each.replace(/^\*\./, "")}`)));
  if (!isAllowed(url.hostname)) throw new NodeFailure("ORCHESTRATION_NETWORK_DENIED", url.hostname);
  const limit = AbortSignal.timeout(request.timeoutMs ?? 30_000);
  try {
    const either = AbortSignal.any([signal, limit]);
    return await requestPublic({ ...request, url }, either, {
      isException: isNamedHost,
      isAllowed: ({ hostname }) => isAllowed(hostname),
    });
  } catch (failure) {
    signal.throwIfAborted();
    if (limit.aborted) throw new NodeFailure("ORCHESTRATION_NODE_TIMED_OUT");
    if (!(failure instanceof WebFailure)) throw failure;
    throw new NodeFailure(
      failure.code === "WEB_ADDRESS_DENIED"
        ? "ORCHESTRATION_ADDRESS_DENIED"
        : "ORCHESTRATION_ADDRESS_UNREACHABLE",
      url.host,
    );
  }
}

const textsOf = (value: unknown): [string, string][] =>
  Object.entries(isRecord(value) ? value : {}).map(([name, each]) => [
    name,
    memberNames(each) ?? valueText(each),
  ]);

function authorization(config: ValueRecord): Record<string, string> {
  const { type, secret, username, headerName } = httpAuthSettings(config);
  if (type === "bearer") return { Authorization: `Bearer ${secret}` };
  if (type === "basic")
    return { Authorization: `Basic ${Buffer.from(`${username}:${secret}`).toString("base64")}` };
  return type === "api-key" ? { [headerName]: secret } : {};
}

async function bodyOf({
  config,
  settings,
}: NodeContext): Promise<{ body?: string | Uint8Array; type?: string }> {
  const { bodyMode: mode, body, bodyContentType: type } = config;
  if (mode === "JSON") {
    const rows = readHttpParameterRows(settings["requestParameters"]) ?? [];
    return { body: JSON.stringify(typedBody(body ?? null, rows)), type: "application/json" };
  }
  if (mode === "raw") return { body: valueText(body), type: isFilledText(type) ? type : "text/plain" };
  if (mode === "x-www-form-urlencoded")
    return {
      body: new URLSearchParams(textsOf(config["body_urlencoded"] ?? body)).toString(),
      type: "application/x-www-form-urlencoded",
    };
  if (mode !== "form-data") return {};
  const form = new FormData();
  for (const [name, value] of textsOf(config["body_form_data"] ?? body)) form.append(name, value);
  const encoded = new Response(form);
  return {
    body: new Uint8Array(await encoded.arrayBuffer()),
    type: encoded.headers.get("content-type") ?? "multipart/form-data",
  };
}

/** Whoever asks for a page, or goes through them in a loop, knows that there are more. */
const PAGE_PARAMETER = /page|limit|offset|cursor|size|results|\b(?:top|skip|take|first|count|rows)\b/i;
export const asksForPage = ({ plane, run, node }: NodeContext, parameters: Iterable<string>): boolean =>
  [...parameters].some((name) => PAGE_PARAMETER.test(name)) ||
  graphStructure(runGraph(plane, run)).loopsOf(node).length > 0;

const isRead = ({ config }: Pick<NodeContext, "config">) =>
  ["GET", "HEAD", "OPTIONS"].includes(valueText(config["method"]));

export const httpRequest: CallComponent = {
  kind: "call",
  acts: (context) => !isRead(context),
  async run(context, signal) {
    const { config } = context;
    const url = addressOf(context);
    for (const [name, value] of textsOf(config["query"])) if (name) url.searchParams.append(name, value);
    const { body, type } = await bodyOf(context);
    const headers = new Headers({ "User-Agent": USER_AGENT });
    try {
      for (const [name, value] of [...textsOf(config["headers"]), ...textsOf(authorization(config))])
        if (name.trim()) headers.set(name, value);
    } catch {
      throw new NodeFailure("ORCHESTRATION_NODE_CONFIGURATION_INVALID", "headers");
    }
    if (type) headers.set("Content-Type", type);
    else headers.delete("Content-Type");
    const response = await requestAddress(
      context,
      {
        url: url.href,
        method: valueText(config["method"]) || "GET",
        headers: Object.fromEntries(headers),
        body,
        timeoutMs: timeoutOf(config),
        maxBytes: MAX_RESPONSE_BYTES,
      },
      signal,
    );
    if (response.isCut) throw new NodeFailure("ORCHESTRATION_OUTPUT_TOO_LARGE");
    const responseType = response.headers["content-type"] ?? "";
    const text = decodePage(response.body, responseType) ?? response.body.toString();
    const isJson = /json/i.test(responseType);
    const value = (isJson ? parseGivenJson(text) : undefined) ?? text;
    const path = config["successBodyPath"];
    const hasSucceeded =
      response.status < 400 &&
      (!isFilledText(path) ||
        valueText(readSaidPath(value, path.split("."))) === valueText(config["successBodyValue"]));
    if (!hasSucceeded) throw new NodeFailure("ORCHESTRATION_HTTP_STATUS_FAILED", `HTTP ${response.status}`);
    const outputs = { out: value, body: value, status: response.status, headers: { ...response.headers } };
    const hasMore =
      nextPageOf(response.url, response.headers) !== undefined || (isRead(context) && goesOn(value));
    return {
      outputs,
      omissions: hasMore && !asksForPage(context, url.searchParams.keys()) ? [{ reason: "FIRST_PAGE" }] : [],
    };
  },
};

interface Page {
  readonly url: string;
  readonly title: string;
  readonly content: string;
  /** The page goes on. */
  readonly isPartial?: boolean;
}

const MAX_PAGE_TEXT = 100_000;
function linksIn(links: readonly string[], base: URL): URL[] {
  return links.flatMap((link) => {
    const url = URL.parse(link, base);
    if (!url || !/^https?:$/.test(url.protocol)) return [];
    url.hash = "";
    return url;
  });
}

/** The rules for all crawlers; most specific path first. */
function disallowedPaths(robots: string): (path: string) => boolean {
  const rules: { readonly path: string; readonly allows: boolean }[] = [];
  let applies = false;
  let isNaming = false;
  for (const line of robots.split(/\r?\n/)) {
    const [, key = "", value = ""] = /^\s*([a-z-]+)\s*:\s*([^#]*)/i.exec(line) ?? [];
    const name = key.toLowerCase();
    if (name === "user-agent") {
      applies = (isNaming && applies) || value.trim() === "*";
      isNaming = true;
    } else if (name === "allow" || name === "disallow") {
      isNaming = false;
      if (applies && value.trim()) rules.push({ path: value.trim(), allows: name === "allow" });
    }
  }
  const matches = (pattern: string, path: string) => {
    const [first = "", ...rest] = pattern.replace(/\$$/, "").split("*");
    if (!path.startsWith(first)) return false;
    let from = first.length;
    for (const part of rest) {
      const found = path.indexOf(part, from);
      if (found < 0) return false;
      from = found + part.length;
    }
    return !pattern.endsWith("$") || from === path.length;
  };
  return (path) => {
    const found = rules
      .filter((rule) => matches(rule.path, path))
      .toSorted(
        (one, other) => other.path.length - one.path.length || Number(other.allows) - Number(one.allows),
      );
    return found[0]?.allows === false;
  };
}

export const webCrawler: CallComponent = {
  kind: "call",
  async run(context, signal) {
    const { config } = context;
    const start = addressOf(context);
    const deadline = AbortSignal.timeout(timeoutOf(config));
    const either = AbortSignal.any([signal, deadline]);
    const pause = 1000 / Math.max(0.1, Number(config["requestsPerSecond"]) || 1);
    const robots = new Map<string, (path: string) => boolean>();
    const fetchPage = (url: URL) =>
      requestAddress(
        context,
        { url: url.href, headers: { "User-Agent": USER_AGENT }, timeoutMs: 30_000 },
        either,
      );

    async function isAllowed(url: URL): Promise<boolean> {
      if (config["respectRobotsTxt"] === false) return true;
      let isDisallowed = robots.get(url.origin);
      if (!isDisallowed) {
        const response = await fetchPage(new URL("/robots.txt", url)).catch(() => undefined);
        isDisallowed = disallowedPaths(response?.status === 200 ? response.body.toString() : "");
        robots.set(url.origin, isDisallowed);
      }
      return !isDisallowed(url.pathname + url.search);
    }

    const pages: Page[] = [];
    let hasFailed = false;
    let hasMore = false;
    const seen = new Set([start.href]);
    let level = [start];
    /** Where the level's links of menus begin, which would else take the place of what a page lists. */
    let sideStart = 1;
    const maxPages = Math.min(500, Number(config["maxPages"]) || 10);
    const maxDepth = Math.min(5, Number(config["depth"] ?? 1));
    for (let depth = 0; depth <= maxDepth && level.length > 0; depth += 1) {
      const [next, beside]: [URL[], URL[]] = [[], []];
      for (const [index, url] of level.entries()) {
        // Whoever wants a single page misses none.
        hasMore ||= maxPages > 1 && pages.length >= maxPages && index < sideStart;
        if (pages.length >= maxPages || deadline.aborted) break;
        const isFirst = url === start;
        if (!(await isAllowed(url))) {
          if (isFirst) throw new NodeFailure("ORCHESTRATION_PAGE_FORBIDDEN");
          continue;
        }
        if (pages.length > 0) await setTimeout(pause, undefined, { signal: either }).catch(() => undefined);
        signal.throwIfAborted();
        const response = await fetchPage(url).catch((failure: unknown) => {
          // A dead link is no failure of the whole, but an address that can't be read at all is one.
          if (isFirst) throw failure;
          return undefined;
        });
        if (isFirst && response && response.status >= 400)
          throw new NodeFailure("ORCHESTRATION_HTTP_STATUS_FAILED", `HTTP ${response.status}`);
        // A page that is gone is none of them.
        const isBusy = response ? response.status === 429 || response.status >= 500 : url.host === start.host;
        if (isBusy && !deadline.aborted) hasFailed = true;
        const type = response?.headers["content-type"] ?? "text/html";
        const isText = /^text\/|xml|json/i.test(type);
        if (isFirst && !isText) throw new NodeFailure("ORCHESTRATION_PAGE_NOT_TEXT");
        if (!response || response.status >= 400 || !isText) continue;
        const isWhole = config["contentScope"] === "full";
        const read = await extractWebPage({ content: response.body, contentType: type, isWhole }, either);
        const page = "text" in read ? read : { title: "", links: [], sideLinks: [], text: "" };
        const text = toPlainText(page.text.trim());
        // The steps that follow would go on with nothing.
        if (isFirst && !text) throw new NodeFailure("ORCHESTRATION_PAGE_EMPTY");
        pages.push({
          url: response.url.href,
          title: page.title,
          content: text.slice(0, MAX_PAGE_TEXT).toWellFormed(),
          ...((response.isCut || text.length > MAX_PAGE_TEXT) && { isPartial: true }),
        });
        for (const [links, found] of [
          [page.links, next],
          [page.sideLinks, beside],
        ] as const)
          for (const link of linksIn(links, response.url)) {
            const isNear = config["sameHostOnly"] === false || link.host === start.host;
            if (!isNear || seen.has(link.href) || seen.size > 10_000) continue;
            seen.add(link.href);
            found.push(link);
          }
      }
      level = [...next, ...beside];
      sideStart = next.length;
    }
    signal.throwIfAborted();
    if (pages.length === 0 && deadline.aborted) throw new NodeFailure("ORCHESTRATION_NODE_TIMED_OUT");
    const outputs = { out: pages.map(({ content }) => content).join("\n\n---\n\n"), pages };
    const omissions: Omission[] = [
      ...(deadline.aborted ? [{ reason: "PAGES_LATE" } as const] : []),
      ...(pages.some((page) => page.isPartial) ? [{ reason: "PAGE_CUT" } as const] : []),
      ...(hasFailed ? [{ reason: "PAGES_FAILED" } as const] : []),
      ...(hasMore ? [{ reason: "PAGES_LEFT", count: pages.length } as const] : []),
    ];
    return { outputs, omissions };
  },
};

const periods = new Map<string, string>([
  ["day", "past 24 hours"],
  ["week", "past week"],
  ["month", "past month"],
  ["year", "past year"],
]);

/** By the search services of the workspace, in their order. */
export const webSearch: CallComponent = {
  kind: "call",
  readableFields: { query: "models" },
  async run(context, signal) {
    const { plane, run, config } = context;
    const sites = isTextList(config["domains"]) ? config["domains"].filter(isFilledText) : [];
    const domains = sites.map((site) => (parseAddress(site)?.hostname ?? site).replace(/^\*\./, ""));
    const period = periods.get(valueText(config["timeRange"]));
    const query = [
      context.textFor("models", config["query"]),
      period ?? "",
      domains.map((domain) => `site:${domain}`).join(" OR "),
    ]
      .filter(Boolean)
      .join(" ");
    const limit = Math.min(50, Number(config["limit"]) || 10);
    if (!workspacePolicy(plane, run).allowExternalNetwork)
      throw new NodeFailure("ORCHESTRATION_NETWORK_DENIED");
    const services = listSearchServices(plane, run).filter(({ enabled }) => enabled);
    if (services.length === 0) throw new NodeFailure("ORCHESTRATION_SEARCH_NOT_CONFIGURED");
    for (const connection of services) {
      const { searchProtocol: protocol = "TAVILY", baseUrl, modelId } = connection;
      const credential = openSecret(plane, connection.credentialReference, connection.sealedCredential);
      const request = webSearchRequest({ protocol, baseUrl, modelId, credential }, query, limit);
      const response = await webRequest({ ...request, timeoutMs: timeoutOf(config) }, signal).catch(
        () => undefined,
      );
      signal.throwIfAborted();
      const results =
        response && response.status < 300
          ? parseWebSearchResults(protocol, parseJson(response.body.toString()))
          : undefined;
      if (!results) continue;
      const isWanted = ({ url }: { readonly url: string }) => {
        const host = URL.parse(url)?.hostname ?? "";
        return (
          domains.length === 0 || domains.some((domain) => host === domain || host.endsWith(`.${domain}`))
        );
      };
      return { outputs: { out: results.filter(isWanted).slice(0, limit) }, omissions: [] };
    }
    throw new NodeFailure("ORCHESTRATION_SEARCH_FAILED");
  },
};
