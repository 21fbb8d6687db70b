/*
 * Checks that the readers of runtime input hand valid values back unchanged and throw on the
 * others, and that only chosen settings reach the shared runtime. One table drives the readers: a
 * row pairs a reader with values to accept and values to refuse.
 */
import { expect, test } from "vitest";
import {
  protocolInteger,
  readAgentRunModel,
  readProtocolIdentifier,
  readProtocolString,
  readRpcId,
  readSessionId,
} from "./readers.ts";
import { runtimeSessionEnvironment } from "./sessionEnvironment.ts";

const text = (value: unknown) => readProtocolString(value, 5, "CODE");
const identifier = (value: unknown) => readProtocolIdentifier(value, 5, "CODE");
const integer = (value: unknown) => protocolInteger(value, 0, 5, "CODE");

// With a maximum of 5, 12345 passes and 123456 fails. Texts allow tabs and line breaks,
// identifiers don't; 2 ** 53 is the first whole number past the safe range.
test.each([
  ["texts", text, ["a\tb\r\n", "\u0001", "12345"], ["", "123456", "a\u000b", "a\u007f", 1]],
  ["identifiers", identifier, ["a b"], ["a\tb", "a\n"]],
  ["whole numbers", integer, [0, 5], [6, -1, 1.5, NaN, "1", null]],
  ["request ids", readRpcId, [-1, 0, "7"], [1.5, "", "x".repeat(257), "a\tb", null, 2 ** 53]],
  ["models", readAgentRunModel, ["", "gpt"], ["a\u007f", "x".repeat(129), undefined]],
  ["session ids", readSessionId, ["A-z_9", "x".repeat(128)], ["a.b", "", "x".repeat(129), 1]],
])("%s are taken as they came, or refused", (_what, read, valid, invalid) => {
  for (const value of valid) expect(read(value)).toBe(value);
  for (const value of invalid) expect(() => read(value)).toThrow();
});

test("a session's settings are sent to the shared runtime, and nothing else is", () => {
  const environment = { HOME: "/home", CORVANE_WORKBENCH_CLOUD_DIRECTORY: "/c", BOCHA_API_KEY: "" };
  const local = { ...environment, CORVANE_WORKBENCH_EXECUTION_LOCATION: "local" };
  const cloud = { ...environment, CORVANE_WORKBENCH_EXECUTION_LOCATION: "cloud" };
  // An exact match: HOME is left out, and so is the cloud directory, which the cloud session below
  // does send.
  expect(runtimeSessionEnvironment(local)).toEqual({
    CORVANE_WORKBENCH_EXECUTION_LOCATION: "local",
    BOCHA_API_KEY: "",
  });
  expect(runtimeSessionEnvironment(cloud)).toHaveProperty("CORVANE_WORKBENCH_CLOUD_DIRECTORY", "/c");
});
