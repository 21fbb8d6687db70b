import { expect, test } from "vitest";
import { clipboardConfiguration } from "./clipboard/secrets.ts";
import { withMaskedSecrets, withStoredSecrets } from "./configurationSecrets.ts";

const masked = (url: string) =>
  withMaskedSecrets({
    id: "",
    componentKey: "native.http-request",
    position: { x: 0, y: 0 },
    config: { url },
    frozen: false,
    minimized: false,
  }).config["url"];

test.each([
  [
    "https://me:hunter2@host:8080/a?api_key=k1&page=2#top",
    "https://me:[已脱敏]@host:8080/a?api_key=[已脱敏]&page=2#top",
    "https://me:@host:8080/a?api_key=&page=2#top",
  ],
  [
    "{{base}}/v1?limit=5&access%5Ftoken=k1&max_tokens=9",
    "{{base}}/v1?limit=5&access%5Ftoken=[已脱敏]&max_tokens=9",
    "{{base}}/v1?limit=5&access%5Ftoken=&max_tokens=9",
  ],
  [
    "https://{{ user }}:{{ pass }}@host/?api_key={{ key }}&q={{query}}",
    "https://{{ user }}:{{ pass }}@host/?api_key={{ key }}&q={{query}}",
    "https://{{ user }}:{{ pass }}@host/?api_key={{ key }}&q={{query}}",
  ],
])("in %s only secrets are hidden, and the mask brings them back", (url, shown, copied) => {
  expect(masked(url)).toBe(shown);
  expect(clipboardConfiguration("native.http-request", { url })["url"]).toBe(copied);
  expect(withStoredSecrets({ url: shown }, { url })).toEqual({ url });
});

test("a masked address gets its secrets back for another path, and never for another host", () => {
  const stored = { url: "https://host/a?api_key=k1" };
  const sent = (url: string) => withStoredSecrets({ url }, stored)["url"];
  expect(sent("https://host/b?page=2&api_key=[已脱敏]")).toBe("https://host/b?page=2&api_key=k1");
  for (const url of ["https://evil/a?api_key=[已脱敏]", "https://host/a?api_key=[已脱敏]&to=https://evil"])
    expect(sent(url)).toBe(url);
});
