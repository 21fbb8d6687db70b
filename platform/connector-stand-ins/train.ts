/** Stands in for the railway-ticket MCP server. Its one train is plainly made up. */
import { serveTools } from "@corvane/mcp/server.ts";
import { noticeOf } from "./standIn.ts";

const station = { type: "string" };

await serveTools({
  serverInfo: { name: "12306-stand-in", version: "1.0.0" },
  tools: [
    {
      name: "search_trains",
      description: "A stand-in for the railway's timetable. It returns one made-up train, never a real one.",
      inputSchema: { type: "object", properties: { from: station, to: station }, required: ["from", "to"] },
      call: async ({ from, to }) =>
        JSON.stringify({ notice: noticeOf("12306"), trains: [{ train: "SAMPLE-1", from, to }] }),
    },
  ],
});
