/*
 * Tests the parsers that turn the output of command-line tools into tool lists, schemas and
 * sign-in details. The input is built in the tests themselves, so no tool is started.
 */
import { ZSXQ_OAUTH_URL } from "@corvane/client-sdk/connectors/authorizationUrls.ts";
import { expect, test } from "vitest";
import { parseFeishuSkillDiscovery } from "./feishuSkills.ts";
import { parseWecomDiscovery, wecomMethodInputSchema } from "./wecomTools.ts";
import { parseZsxqAuthorization } from "./zsxqAccount.ts";

test("Feishu's skills get Chinese titles only in Chinese", () => {
  // The first entry has both a fixed title and a label, and the fixed title must win. The second
  // has a label only and the third has neither. The last two are dropped, one for its capital
  // letters and one for not being an object.
  const skills = [
    { name: "lark-calendar", description: "别的：x" },
    { name: "lark-new", description: " 新功能：说明" },
    { name: "lark-plain", description: "No label" },
    { name: "Lark-Other" },
    null,
  ];
  const titles = (locale: string) =>
    parseFeishuSkillDiscovery(JSON.stringify({ ok: true, skills }), locale).tools.map(({ title }) => title);
  expect(titles("zh-CN")).toEqual(["飞书日历", "新功能", "lark-plain"]);
  expect(titles("ja-JP")).toEqual(["lark-calendar", "lark-new", "lark-plain"]);
  // The array is fine here; the listing is refused because ok isn't true.
  expect(() => parseFeishuSkillDiscovery('{"skills":[]}', "en-US")).toThrow("DISCOVERY_PROTOCOL");
});

/**
 * Repeated names do no harm, since the parser counts methods without comparing them.
 */
const service = (count: number, name = "todo.list") => ({
  methods: Array.from({ length: count }, () => ({ name })),
});

// In order: 1,025 methods over two services, one above the limit; a name without a dot; a part
// that begins with a hyphen; and a well-formed catalog with no methods.
test.each([
  [[service(1024), service(1)], "DISCOVERY_PROTOCOL"],
  [[service(1, "todo")], "DISCOVERY_PROTOCOL"],
  [[service(1, "todo.--config")], "DISCOVERY_PROTOCOL"],
  [[service(0)], "EMPTY_TOOLS"],
])("a bad WeCom catalog is refused (%#)", (services, code) => {
  expect(() => parseWecomDiscovery(JSON.stringify(services))).toThrow(code);
});

test("WeCom's named types become definitions, and a recursive one is converted once", () => {
  const schemas = { Node: { type: "object", properties: { next: { $ref: "Node" } } } };
  const convert = (request: object) => wecomMethodInputSchema({ method: "a.b", request, schemas }, "a.b");
  const node = { type: "object", properties: { next: { $ref: "#/$defs/Node" } } };
  // The root reference is replaced by the type itself, and the inner one adds the definition, so
  // the same node appears in both places.
  expect(convert({ $ref: "Node" })).toEqual({ ...node, $defs: { Node: node } });
  // The outermost array is converted at depth 1, so the 65th is at depth 65, one past the limit.
  const deep: unknown = JSON.parse("[".repeat(65) + "]".repeat(65));
  // The name __proto__ fits the pattern for type names, but isn't an own property of schemas. The
  // second request fails because its root isn't an object type.
  for (const request of [
    { type: "object", items: { $ref: "__proto__" } },
    { type: "string" },
    { type: "object", deep },
  ])
    expect(() => convert(request)).toThrow("DISCOVERY_PROTOCOL");
});

test.each([
  { base_url: "https://evil.example/oauth" },
  { verification_uri_complete: "https://evil.example/?code=AB" },
  { expires_at: 1 },
  { user_code: "CD" },
])("a pending Zsxq authorisation with %j is refused", (change) => {
  // Accepted as it stands, which the first expectation proves, so each refusal comes from the one
  // changed field. The user code CD, for instance, no longer agrees with code=AB in the address.
  const pending = {
    base_url: ZSXQ_OAUTH_URL,
    verification_uri_complete: "https://wx.zsxq.com/device?code=AB",
    user_code: "AB",
    expires_at: 4_000_000_000,
  };
  expect(parseZsxqAuthorization(JSON.stringify(pending)).userCode).toBe("AB");
  expect(() => parseZsxqAuthorization(JSON.stringify({ ...pending, ...change }))).toThrow("AUTH_REQUIRED");
});
