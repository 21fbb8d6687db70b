/*
 * Checks that references are decoded through repeatedly escaped ampersands, that impossible code
 * points become U+FFFD, and that unlisted names stay.
 */
import { expect, test } from "vitest";
import { decodeHtmlEntities } from "./html.ts";

test.each([
  ["&amp;amp;lt;b&GT;", "<b>"],
  ["a &AMP; b &amp;amp; c", "a & b & c"],
  ["&#20013;&#X6587;&#065;", "中文A"],
  ["&#x110000;&#xd800;&#0;", "\ufffd\ufffd\ufffd"],
  ["&copy; &amp;copy;", "&copy; &copy;"],
])("%s is decoded", (text, expected) => expect(decodeHtmlEntities(text)).toBe(expected));
