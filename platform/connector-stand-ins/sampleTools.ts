/** Stand-ins for services that only answer a search. The one result of each is plainly made up. */
import type { ServedTool } from "@corvane/mcp/server.ts";
import { noticeOf } from "./standIn.ts";

/**
 * Wraps the one tool in a list, so that each entry of `SAMPLE_TOOLS` is a complete tool list by
 * itself.
 */
const search = (service: string, name: string, sample: object): readonly ServedTool[] => [
  {
    name,
    description: `A stand-in for ${service}. It returns one made-up result, never a real one.`,
    inputSchema: { type: "object", properties: { query: { type: "string" } }, required: ["query"] },
    annotations: { readOnlyHint: true },
    // The query is echoed but does not choose the result: searching `wps-mcp` for "budget" returns
    // that word beside the same SAMPLE DOCUMENT that another query gets.
    call: async ({ query }) => JSON.stringify({ notice: noticeOf(service), query, results: [sample] }),
  },
];

export const SAMPLE_TOOLS = {
  "ctrip-mcp": search("Ctrip", "search_hotels", { hotel: "SAMPLE HOTEL" }),
  "email-mcp-server": search("a mailbox", "search_mail", { from: "sample@example.com", subject: "SAMPLE" }),
  "ima-mcp-server": search("IMA", "search_notes", { title: "SAMPLE NOTE" }),
  "tencent-survey-mcp": search("Tencent Survey", "search_surveys", { title: "SAMPLE SURVEY" }),
  "tianyancha-mcp": search("Tianyancha", "search_companies", { company: "SAMPLE COMPANY" }),
  "wps-mcp": search("WPS", "search_documents", { title: "SAMPLE DOCUMENT" }),
};
