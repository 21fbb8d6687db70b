/*
 * Covers the two halves of link handling: which texts parse into a link and with which error the
 * others fail, then how the inbox queues parsed links. The inbox test runs one instance through a
 * fixed sequence, so each expectation depends on the calls before it.
 */
import { describe, expect, test } from "vitest";
import { DeepLinkInbox, parseDeepLink } from "./deepLinks.ts";

/**
 * Mixed case and version digit 9 are deliberate parts of the sample: the id pattern accepts both.
 */
const id = "3F2504E0-4f89-91d3-9a0c-0305e82c3301";
/**
 * Exactly 48 characters, so the case below that appends "r" fails on length alone.
 */
const invitationCode = "23456789ABCDEFGHJKLMNPQRSTUVWXYZabcdefghijkmnopq";
const callback = (code: string, state = "s") => `corvane://auth/callback?code=${code}&state=${state}`;

describe("a deep link", () => {
  test.each([
    [callback("a%20b"), { kind: "auth", code: "a b", state: "s" }],
    [callback("c".repeat(2048), "s".repeat(512)), { kind: "auth" }],
    [`corvane://invite/${invitationCode}`, { kind: "invite", invitationCode }],
    [`CORVANE://work//${id}/`, { kind: "work", id }],
  ])("is read: %.60s", (url, link) => expect(parseDeepLink(url)).toMatchObject(link));

  // An unknown form is denied, a known form with bad content is invalid. "Work" is denied because
  // the URL parser keeps the host's case for a scheme it doesn't know. In the altered id, "ca0c"
  // starts its group with a character outside 8, 9, a and b.
  test.each([
    ["DEEP_LINK_INVALID", "no link"],
    ["DEEP_LINK_INVALID", callback("c".repeat(2049))],
    ["DEEP_LINK_INVALID", callback("c", "")],
    ["DEEP_LINK_INVALID", callback("c%0A")],
    ["DEEP_LINK_INVALID", `${callback("c")}&code=d`],
    ["DEEP_LINK_INVALID", `${callback("c")}#f`],
    ["DEEP_LINK_INVALID", `corvane://invite/${invitationCode}r`],
    ["DEEP_LINK_INVALID", `corvane://invite/${invitationCode.replace("2", "O")}`],
    ["DEEP_LINK_INVALID", `corvane://work/${id.replace("9a0c", "ca0c")}`],
    ["DEEP_LINK_INVALID", `corvane://work/${id}?x=1`],
    ["DEEP_LINK_INVALID", `corvane://work/${id}/extra`],
    ["DEEP_LINK_DENIED", `https://work/${id}`],
    ["DEEP_LINK_DENIED", `corvane://user@work/${id}`],
    ["DEEP_LINK_DENIED", `corvane://work:80/${id}`],
    ["DEEP_LINK_DENIED", `corvane://Work/${id}`],
    ["DEEP_LINK_DENIED", "corvane://auth/other"],
    ["DEEP_LINK_DENIED", "corvane://invite/a/b"],
  ])("is refused with %s: %.60s", (code, url) => expect(() => parseDeepLink(url)).toThrow(code));
});

test("the inbox hands out links in order, each once, and has an end", () => {
  const link = (index: number) => `corvane://work/3f2504e0-4f89-11d3-9a0c-00000000000${index}`;
  const inbox = new DeepLinkInbox(2);
  const first = inbox.accept(link(1));
  // The trailing slash vanishes in parsing, so both texts give the same key and the second is a
  // replay.
  expect(() => inbox.accept(`${link(1)}/`)).toThrow("DEEP_LINK_REPLAY");
  inbox.accept(link(2));
  expect(() => inbox.accept(link(3))).toThrow("DEEP_LINK_QUEUE_FULL");

  // Taking a link frees its place and its key, which is why link 1 can be accepted again, now
  // behind link 2.
  expect(inbox.consume()).toEqual(first);
  inbox.accept(link(1));
  expect([inbox.consume(), inbox.consume(), inbox.consume()]).toEqual([parseDeepLink(link(2)), first, null]);
  expect(() => inbox.openPage("//elsewhere.example")).toThrow("TAB_ROUTE_INVALID");
  inbox.openPage("/orchestrations/1?runId=2");
  expect(inbox.consume()).toEqual({ kind: "page", route: "/orchestrations/1?runId=2" });
  expect(() => new DeepLinkInbox(257)).toThrow("DEEP_LINK_QUEUE_LIMIT_INVALID");
});
