import { createTranslator } from "@corvane/localization/translator.ts";
import { expect, test } from "vitest";
import { nodeName } from "./nodeNames.ts";

const t = createTranslator("en-US");

test("steps with equal names are told apart by their address, or else by a number", () => {
  const nodes = (
    [
      ["native.web-crawler", { url: "https://me:secret@news.example/today?key=secret#top" }],
      ["native.web-crawler", { url: "https://news.example/markets/" }],
      ["native.web-crawler", { url: "" }],
      ["native.web-crawler", { label: "Web crawler 2", url: "https://news.example" }],
      ["native.web-crawler", { url: "http://news.example/today" }],
      ["native.web-crawler", {}],
      ["native.llm", { label: "Summary" }],
      ["native.http-request", { url: "https://news.example" }],
    ] as const
  ).map(([componentKey, config], index) => ({ id: String(index), componentKey, config }));
  expect(nodes.map((node) => nodeName(node, nodes, t))).toEqual([
    "Web crawler · news.example/today",
    "Web crawler · news.example/markets",
    "Web crawler",
    "Web crawler 2",
    "Web crawler · news.example/today 2",
    "Web crawler 3",
    "Summary",
    "HTTP request",
  ]);
});
