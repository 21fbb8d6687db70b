import type { GraphNode } from "@corvane/client-sdk/orchestrations/graph.ts";
import type { RunComponent } from "../component.ts";
import { mcpCall, subflow } from "./calls.ts";
import { documentExtractor, file } from "./files.ts";
import { condition, end, join, mockData, output, start, userInput, webhook } from "./flow.ts";
import { knowledge } from "./knowledge.ts";
import { member, memberInfo } from "./members.ts";
import { llm } from "./models.ts";
import { sqlDatabase } from "./sql.ts";
import { httpRequest, webCrawler, webSearch } from "./web.ts";
import { aiWorker, digitalEmployee, squad } from "./workers.ts";

/** How each step of a graph runs. Loops are the engine's own. */
const components = new Map<string, RunComponent>([
  ["native.start", start],
  ["native.user-input", userInput],
  ["native.webhook", webhook],
  ["native.output", output],
  ["native.end", end],
  ["native.condition", condition],
  ["native.join", join],
  ["native.orchestration", subflow],
  ["native.ai-worker", aiWorker],
  ["native.digital-employee", digitalEmployee],
  ["native.squad", squad],
  ["native.member", member],
  ["native.member-info", memberInfo],
  ["native.llm", llm],
  ["native.mcp-call", mcpCall],
  ["native.mock-data", mockData],
  ["native.http-request", httpRequest],
  ["native.sql-database", sqlDatabase],
  ["native.web-crawler", webCrawler],
  ["native.web-search", webSearch],
  ["native.document-extractor", documentExtractor],
  ["native.file", file],
  ["native.knowledge", knowledge],
]);

export const runComponent = ({ componentKey }: Pick<GraphNode, "componentKey">): RunComponent | undefined =>
  components.get(componentKey);
