import { isLoopback } from "@corvane/client-sdk/validation/values.ts";
import { webRequest } from "@corvane/web/http.ts";
import { optional, text } from "../../tools/input.ts";
import { pageField, pageOf, servedTool } from "./servedTool.ts";

/** Servers in front of a service's web interface, which they call with the connector's token. */

const NOTION_VERSION = "2025-09-03";

function service(baseUrl: string, headers: Readonly<Record<string, string>> = {}) {
  return async (path: string, signal: AbortSignal, body?: object): Promise<string> => {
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
    };
    const response = await webRequest(request, signal);
    const content = response.body.toString();
    if (response.status >= 300)
      throw new Error(`The service answered ${response.status}: ${content.slice(0, 500)}`);
    return content;
  };
}

/** A segment of dots alone would lead to another endpoint. */
function segment(value: string): string {
  if (/^\.*$/.test(value)) throw new Error(`"${value}" is not a name.`);
  return encodeURIComponent(value);
}

const gitlab = service(`${(process.env.BASE_URL || "https://gitlab.com").replace(/\/+$/, "")}/api/v4`);
const project = text("The project's id, or its path such as group/name.");

export const gitlabTools = [
  servedTool({
    name: "search_projects",
    description: "Finds the GitLab projects that the user is a member of.",
    fields: { query: text("A part of the name.") },
    run: ({ query }, signal) =>
      gitlab(`/projects?membership=true&simple=true&search=${encodeURIComponent(query)}`, signal),
  }),
  servedTool({
    name: "list_issues",
    description: "Lists a project's newest open issues.",
    fields: { project },
    run: (input, signal) => gitlab(`/projects/${segment(input.project)}/issues?state=opened`, signal),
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
      return pageOf(await gitlab(`${file}/raw?ref=${encodeURIComponent(ref)}`, signal), input.page);
    },
  }),
  servedTool({
    name: "create_issue",
    description: "Creates an issue in a project.",
    writes: true,
    fields: { project, title: text("The title."), description: optional(text("Markdown.")) },
    run: ({ project: id, ...issue }, signal) => gitlab(`/projects/${segment(id)}/issues`, signal, issue),
  }),
];

const notion = service("https://api.notion.com/v1", { "Notion-Version": NOTION_VERSION });

export const notionTools = [
  servedTool({
    name: "search",
    description:
      "Finds the Notion pages and data sources (the tables of databases) that are shared with the integration, by title.",
    fields: { query: text("A part of the title.") },
    run: ({ query }, signal) => notion("/search", signal, { query, page_size: 10 }),
  }),
  servedTool({
    name: "read_blocks",
    description: "Reads the blocks of a page, or the children of a block.",
    fields: {
      id: text("The page's or block's id."),
      cursor: optional(text("The last result's next_cursor.")),
    },
    run: ({ id, cursor }, signal) =>
      notion(
        `/blocks/${segment(id)}/children?page_size=40${cursor ? `&start_cursor=${segment(cursor)}` : ""}`,
        signal,
      ),
  }),
];
