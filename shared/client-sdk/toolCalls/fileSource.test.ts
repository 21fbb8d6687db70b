import { expect, test } from "vitest";
import { fileSourceLabel, parseStreamingCreateFormArguments } from "./fileSource.ts";

test.each([
  [{ upload: { fileName: "a.pdf" } }, "a.pdf"],
  [{ file: String.raw`C:\docs/b.csv` }, "b.csv"],
  [{ file: "/docs/" }, undefined],
  [{ url: "https://h.example:8443/x/a%20b.pdf/?q=1" }, "h.example:8443 / a b.pdf"],
  [{ url: "https://h.example/" }, undefined],
  [{ url: "https://h.example/%E0" }, undefined],
  [{ url: "file:///etc/passwd" }, undefined],
  [{ file: "/a", url: null }, undefined],
  [{}, undefined],
])("the source %j is called %j", (source, label) => expect(fileSourceLabel(source)).toBe(label));

test("a form shows each field as soon as it is complete", () => {
  const call = {
    operation: "workflow.createForm",
    input: { title: "T", fields: [{ name: 'a "]}', options: ["x", { y: 1 }] }, { name: "b" }] },
  };
  const text = JSON.stringify(call);
  const counts = Array.from(text, (_, end) => {
    const form = parseStreamingCreateFormArguments(text.slice(0, end)) as typeof call | undefined;
    return form?.input.fields.length;
  });
  const [first, second] = [text.indexOf(',{"name":"b"'), text.indexOf("]}}", text.indexOf('"b"'))];
  expect(counts.indexOf(0)).toBe(text.indexOf('[{"name"') + 1);
  expect([counts[first - 1], counts[first], counts[second - 1], counts[second]]).toEqual([0, 1, 1, 2]);
  expect(parseStreamingCreateFormArguments(text)).toEqual(call);
  expect(parseStreamingCreateFormArguments(text.replace("createForm", "delete"))).toBeUndefined();
});
