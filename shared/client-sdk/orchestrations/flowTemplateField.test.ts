/*
 * Pins down the defaults, the accepted spellings and the refused entries of a component's
 * template.
 */
import { expect, test } from "vitest";
import { readFlowTemplateField } from "./flowTemplateField.ts";

const bare = {
  kind: "Input",
  name: "topic",
  display_name: "topic",
  input_types: [],
  options: [],
  is_list: false,
};

test.each([
  [{}, bare],
  [
    { _input_type: "", type: "str", name: "", displayName: "Topic", info: "", required: "true", list: 1 },
    { ...bare, kind: "str", display_name: "Topic", is_list: true },
  ],
  [
    { required: false, input_types: ["Message", 1, null], options: ["a", 1], value: null },
    { ...bare, required: false, input_types: ["Message"], options: ["a", 1], value: null },
  ],
])("the template's field %j", (field, input) => {
  // The strict comparison tells a missing member from an undefined one, so `required: "true"` has
  // to leave no `required` behind, and `value: null` has to survive.
  expect(readFlowTemplateField("topic", field)).toStrictEqual(input);
});

test("what describes the component itself is no input", () => {
  expect(["_type", "code"].map((key) => readFlowTemplateField(key, { value: "x" }))).toEqual([
    undefined,
    undefined,
  ]);
});
