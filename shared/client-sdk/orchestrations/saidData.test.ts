/*
 * Shows how values are found in what a step has said, be it a form body, JSON in a string, a text
 * part or a record. `readSaidPath` follows a path of names to one value, `listIn` picks the list
 * to go through.
 */
import { expect, test } from "vitest";
import { automationPrompt } from "../automations/prompt.ts";
import { listIn, readSaidPath } from "./saidData.ts";

// Names match with other characters read as underscores, but by case: "Order_number" finds "Order
// number" with 7, not `order_number` with 8. A null that is there stays null, while a missing name
// gives undefined.
test.each([
  ["amount=1%2C200&note=a+b", "note", "a b"],
  [`payload=${encodeURIComponent('{"order":{"id":7}}')}`, "payload.order.id", 7],
  ['{"name":"Lamp","url":"https://shop.example/?id=5"}', "name", "Lamp"],
  [{ type: "text", text: '{"text":"inner"}' }, "text", '{"text":"inner"}'],
  [{ text: '{"approved":true}', files: [] }, "approved", true],
  ["Amount: 7", "amount", undefined],
  [{ amount: null }, "amount", null],
  [{ "Order number": 7, order_number: 8 }, "Order_number", 7],
  ['{"金额（元）":{"a b":1}}', "金额_元_.a_b", 1],
])("of %j, %s is %j", (value, path, found) => {
  expect(readSaidPath(value, path.split("."))).toEqual(found);
});

// An empty list differs from none: an empty text without files gives [], a sentence without a list
// undefined. A `rowCount` of 350 adds nothing to the two rows at hand.
test.each([
  [{ columns: ["name"], rows: [] }, []],
  [
    [{ type: "text", text: '{"header":["name"],"rowCount":350,"rows":[["Ann"],["Bob"]]}' }],
    [["Ann"], ["Bob"]],
  ],
  [
    [{ type: "text", text: '{"hasMore":false,"rows":[{"name":"Ann"},{"name":"Bob"}]}' }],
    [{ name: "Ann" }, { name: "Bob" }],
  ],
  [{ text: "Two names", files: [], names: ["Ann", "Bob"] }, ["Ann", "Bob"]],
  [{ text: "", files: [] }, []],
  [{ text: "Nobody can say", files: [] }, undefined],
  [{ input: '["Ann","Bob"]', fields: {}, files: [] }, ["Ann", "Bob"]],
  [{ input: automationPrompt("Write to them", { payload: '{"names":["Ann"]}' }), files: [] }, ["Ann"]],
  [{ input: "Read them", files: ["a.pdf"] }, ["a.pdf"]],
])("for each of %j goes through %j", (value, list) => {
  expect(listIn(value)).toEqual(list);
});
