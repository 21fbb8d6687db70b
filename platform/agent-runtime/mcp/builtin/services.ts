import { isLoopback, isRecord, parseJson } from "@corvane/client-sdk/validation/values.ts";
import { webRequest } from "@corvane/web/http.ts";
import { count, optional, text } from "../../tools/input.ts";
import { pageField, pageOf, servedTool } from "./servedTool.ts";

/** Servers in front of a service's web interface, which they call with the connector's token. */

const NOTION_VERSION = "2025-09-03";
const MAX_BYTES = 16 << 20;

function service(baseUrl: string, headers: Readonly<Record<string, string>> = {}) {
  return async (path: string, signal: AbortSignal, body?: object) => {
    const url = new URL(baseUrl + path);
    if (url.protocol !== "https:" && !isLoopback(url)) throw new Error("The token is sent only over HTTPS.");
    const request = {
      url,
      method: body ? "POST" : "GET",
      headers: {
        ...headers,
        Authorization: `Bearer ${process.env.ACCESS_TOKEN}`,
        "Content-Type": "application/json",
      },
      body: body && JSON.stringify(body),
      maxBytes: MAX_BYTES,
    };
    const response = await webRequest(request, signal);
    const content = response.body.toString();
    if (response.status >= 300)
      throw new Error(`The service answered ${response.status}: ${content.slice(0, 500)}`);
    if (response.isCut) throw new Error(`The answer has more than ${MAX_BYTES} bytes.`);
    return { content, headers: response.headers };
  };
}

/** A segment of dots alone would lead to another endpoint. */
function segment(value: string): string {
  if (/^\.*$/.test(value)) throw new Error(`"${value}" is not a name.`);
  return encodeURIComponent(value);
}

const gitlab = service(`${(process.env.BASE_URL || "https://gitlab.com").replace(/\/+$/, "")}/api/v4`);
const project = text("The project's id, or its path such as group/name.");
const listPage = optional(count("Which page of the list, from 1."));

/** GitLab tells only in the headers that there are more. In front, since a long result loses its end. */
async function gitlabList(path: string, page: number | undefined, signal: AbortSignal): Promise<string> {
  const { content, headers } = await gitlab(`${path}&page=${page ?? 1}`, signal);
  const { "x-next-page": next, "x-total": total } = headers;
  if (!next) return content;
  const all = total ? `, of ${String(total)} entries in all` : "";
  return `[This is a part of the list${all}. It goes on with page ${String(next)}.]\n${content}`;
}

export const gitlabTools = [
  servedTool({
    name: "search_projects",
    description: "Finds the GitLab projects that the user is a member of.",
    fields: { query: text("A part of the name."), page: listPage },
    run: ({ query, page }, signal) =>
      gitlabList(`/projects?membership=true&simple=true&search=${encodeURIComponent(query)}`, page, signal),
  }),
  servedTool({
    name: "list_issues",
    description: "Lists a project's open issues, the newest first.",
    fields: { project, page: listPage },
    run: (input, signal) =>
      gitlabList(`/projects/${segment(input.project)}/issues?state=opened`, input.page, signal),
  }),
  servedTool({
    name: "read_file",
    description: "Reads a file of a project's repository.",
    fields: {
      project,
      path: text("The file's path."),
      ref: optional(text("A branch, tag or commit.")),
      page: pageField,
    },
    async run({ ref = "HEAD", ...input }, signal) {
      const file = `/projects/${segment(input.project)}/repository/files/${segment(input.path)}`;
      const { content } = await gitlab(`${file}/raw?ref=${encodeURIComponent(ref)}`, signal);
      return pageOf(content, input.page);
    },
  }),
  servedTool({
    name: "create_issue",
    description: "Creates an issue in a project.",
    writes: true,
    fields: { project, title: text("The title."), description: optional(text("Markdown.")) },
    run: async ({ project: id, ...issue }, signal) =>
      (await gitlab(`/projects/${segment(id)}/issues`, signal, issue)).content,
  }),
];

const notion = service("https://api.notion.com/v1", { "Notion-Version": NOTION_VERSION });
const cursorField = optional(text("The last result's next_cursor."));

/** Notion tells at the end of a list that it goes on, and a long result loses its end. */
export function withCursorFirst(content: string): string {
  const found = parseJson(content);
  if (!isRecord(found) || found["has_more"] !== true) return content;
  return JSON.stringify({ has_more: true, next_cursor: found["next_cursor"], ...found });
}

export const notionTools = [
  servedTool({
    name: "search",
    description:
      "Finds the Notion pages and data sources (the tables of databases) that are shared with the integration, by title.",
    fields: { query: text("A part of the title."), cursor: cursorField },
    run: async ({ query, cursor }, signal) =>
      withCursorFirst(
        (await notion("/search", signal, { query, page_size: 10, start_cursor: cursor })).content,
      ),
  }),
  servedTool({
    name: "read_blocks",
    description: "Reads the blocks of a page, or the children of a block.",
    fields: {
      id: text("The page's or block's id."),
      cursor: cursorField,
    },
    async run({ id, cursor }, signal) {
      const after = cursor ? `&start_cursor=${segment(cursor)}` : "";
      return withCursorFirst(
        (await notion(`/blocks/${segment(id)}/children?page_size=40${after}`, signal)).content,
      );
    },
  }),
];
