import type { Nodes } from "mdast";
import { expect, test } from "vitest";
import { linksIn } from "../messages/filters.ts";
import { upgradePlainMentions, type WorkbenchMentionCandidate } from "../messages/mentionTokens.ts";
import { encodeGroupChatMentions } from "../messages/groupMentions.ts";
import { placeOfName } from "../workbench/mentions.ts";
import { findSlashCommandInvocations } from "../workbench/slashCommands.ts";
import { parseMarkdown } from "./markdownText.ts";
import { pagesIn } from "./namedAddresses.ts";

const names = ["前台", "Ann", "José", "김민수", "田中さん", "写手2"];

/** Whom each place that reads names finds called: they agree. */
function calledIn(text: string): string[] {
  const values = names.map((name): WorkbenchMentionCandidate => ({ id: name, name, type: "MEMBER" }));
  const participants = names.map((label) => ({ label, type: "MEMBER" as const, targetId: label }));
  const [upgraded, encoded] = [
    upgradePlainMentions(text, [{ label: "", type: "MEMBER", values }]),
    encodeGroupChatMentions(text, participants),
  ];
  const found = names.filter((name) => upgraded.includes(`mention://member/${name})`));
  expect(names.filter((name) => encoded.includes(`@member:${name}`))).toEqual(found);
  expect(names.filter((name) => placeOfName(text, name) >= 0)).toEqual(found);
  return found;
}

test.each([
  ["麻烦@前台确认一下名单", ["前台"]],
  ["请@Ann看看，再@José。", ["Ann", "José"]],
  ["@前台@Ann 3点开会", ["前台", "Ann"]],
  ["@김민수씨가 확인해 주세요", ["김민수"]],
  ["会議の件、@田中さんに確認してください", ["田中さん"]],
  ["**@Ann** and (@José), _see @Ann_", ["Ann", "José"]],
  ["@Ann/Bob: please", ["Ann"]],
  ["@José@Ann看一下", ["Ann", "José"]],
  ["@Ann-san, please", ["Ann"]],
  ["@Ann-Marie, @Ann.Lee and @Ann.example", []],
  ["`git log @Ann now`, https://a.example/?by=@Ann", []],
  ["@写手20", []],
  ["first.last@前台 café@Ann 12@前台 joe@José", []],
  ["@Annie, https://a.example/@Ann and `@Ann`", []],
  ["读@Ann/report.docx", []],
])("%j calls %j", (text, called) => expect(calledIn(text)).toEqual(called));

test.each([
  ["/data-analysis看看", ["data-analysis"]],
  ["先整理，/data-analysis。然后/data-analysis", ["data-analysis"]],
  ["/personal:周报写一下 /data-analysis", ["personal:周报", "data-analysis"]],
  ["What does “/data-analysis” do? See …/data-analysis", []],
  ["和/data-analysis /data-analysis2 /data-analysis/x.csv /data-analysis.md", []],
])("%j has the commands %j", (text, invoked) => {
  const commands = ["data-analysis", "personal:周报"].map((name) => ({ name, description: "" }));
  expect(findSlashCommandInvocations(text, commands as never).map(({ command }) => command.name)).toEqual(
    invoked,
  );
});

const markdownLinks = (node: Nodes): string[] =>
  node.type === "link" ? [node.url] : "children" in node ? node.children.flatMap(markdownLinks) : [];

test.each([
  ["看一下https://a.example/plan这个方案", "https://a.example/plan"],
  ["看https://a.example这个report.pdf", "https://a.example"],
  ["https://a.example/wiki/上海市，很好", "https://a.example/wiki/上海市"],
  ["请看https://a.example/x/2026年报告.最终.xlsx里的数据", "https://a.example/x/2026年报告.最终.xlsx"],
  ["https://a.example/docs/2026年/1月.pdf很好", "https://a.example/docs/2026年/1月.pdf"],
  ["https://a.example/第2章/第3节 https", "https://a.example/第2章/第3节"],
  ["https://a.example/docs를 확인해 주세요", "https://a.example/docs"],
  ["資料はhttps://a.example/docs?id=3にあります", "https://a.example/docs?id=3"],
  ["https://例え.example/a", "https://例え.example/a"],
])("%j links to %j", (text, link) => {
  expect(linksIn(text)).toEqual([link]);
  expect(markdownLinks(parseMarkdown(text))).toEqual([link]);
  expect(pagesIn(text)).toEqual([link]);
});
